#!/bin/sh -e
# make_lvm2.sh DISK DISK DISK DISK DISK: one volume group with a logical volume of every kind, on five empty
# disks of 6 MiB. They are kept as lvm2-0.img.gz to lvm2-4.img.gz.
#
# Each block of a volume holds its number in the volume as 511 digits and a line feed.

pvcreate -qq --metadatasize 250k --dataalignment 64k "$@"
vgcreate -qq -s 64k group "$@"
create() { name=$1; shift; lvcreate -qq -y -Zn -Wn -n "$name" "$@"; }
fill() { seq -f %0511.0f 0 9999 | dd of="/dev/group/$1" bs=64k count="$2" iflag=fullblock conv=fsync status=none; }

create linear -l 2 group "$3"
lvextend -qq -l +4 group/linear "$1"
create striped -l 3 -i 3 -I 16 group "$2" "$3" "$4"
lvextend -qq -l +4 -i 2 -I 16 group/striped "$1" "$5"
create raid1 --type raid1 -m 1 -l 6 group
create raid10 --type raid10 -m 1 -i 2 -I 16 -l 6 group
striped="raid0 raid4 raid5_ls raid5_la raid5_rs raid5_ra raid5_n raid6_zr raid6_nr raid6_nc raid6_n_6"
for type in $striped; do create "$type" --type "$type" -i 3 -I 16 -l 6 group; done
while dmsetup status | grep -Eq ' (resync|recover) '; do sleep 0.2; done
for name in linear striped raid1 raid10 $striped; do fill "$name" 6; done
vgchange -qq -an group

# Go on until the text on the first disk runs over the end of its area.
number() { od -An -tu8 -j "$2" -N 8 "$1"; }
tag=0
while [ $(($(number "$1" 4136) + $(number "$1" 4144))) -le $(number "$1" 4128) ]; do
    vgchange -qq --addtag "t$((tag += 1))" group
done
