#!/bin/sh -e
# Makes the encrypted images with Linux's own tools.
#
#   make_encrypted.sh dm-crypt DEVICE   as root: two sectors for each cipher below, one pair behind the other
#   make_encrypted.sh luks VERSION FILE a volume of 4 MiB, of which only the header is kept

# The key is the bytes 00 01 02 ..., the plain text is "Tessaro\n" over and over, the first IV is 2^32 + 5.
write_pairs() {
    at=0
    for case in aes-ecb:16 aes-cbc-null:16 aes-cbc-plain:24 aes-cbc-plain64:32 aes-cbc-plain64be:16 \
        aes-cbc-essiv:sha256:32 aes-cbc-eboiv:16 aes-cbc-elephant:32 aes-cbc-elephant:64 aes-xts-plain:32 \
        aes-xts-plain64:64 serpent-xts-plain64:64 twofish-cbc-essiv:sha256:16 \
        camellia-xts-plain64:64 blowfish-cbc-plain:56; do
        cipher=${case%:*}
        key=$(printf %02x $(seq 0 $((${case##*:} - 1))))
        dmsetup create --noudevsync pair --table "0 2 crypt $cipher $key 4294967301 $1 $at"
        dmsetup mknodes
        yes Tessaro | dd of=/dev/mapper/pair bs=1024 count=1 iflag=fullblock conv=fsync status=none
        dmsetup remove --noudevsync pair
        at=$((at + 2))
    done
}

write_luks() {
    truncate -s 20M "$2"
    printf pw | cryptsetup -q --type "luks$1" --pbkdf pbkdf2 --pbkdf-force-iterations 1000 luksFormat "$2" -
    truncate -s 4096 "$2"
    truncate -s 4M "$2"
}

case $1 in
dm-crypt) write_pairs "$2" ;;
luks) write_luks "$2" "$3" ;;
esac
