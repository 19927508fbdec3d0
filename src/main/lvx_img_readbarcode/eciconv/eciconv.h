#pragma once

// Decoded bytes to UTF-8, by the character set that an Extended Channel Interpretation value names.

enum EciconvResult : int {
    ECICONV_OK = 0,
    ECICONV_REPLACED = 1,     // complete, but undecodable input became U+FFFD
    ECICONV_INVALID_ECI = 7,  // no character set has this value
    ECICONV_NULL_ARGUMENT = 8,
};

// `dest` must hold as many bytes as eciconv_dest_len_utf8 gives for the same input. The replacement character
// is always U+FFFD; `replacement_char` and `flags` change nothing.
int eciconv_eci_to_utf8(int eci, const unsigned char* src, int src_len, unsigned replacement_char, unsigned flags,
                        unsigned char* dest, int* p_dest_len);
int eciconv_dest_len_utf8(int eci, const unsigned char* src, int src_len, unsigned replacement_char, unsigned flags,
                          int* p_dest_len);
