import type { TextRows } from '../core/texts.ts'

/** Refusals of any command, such as an invalid value or a missing row. */
export const core = {
  'error.unknown': {
    en: 'Operation refused ({code}).',
    id: 'Ditolak ({code}).',
    fr: 'Opération refusée ({code}).',
  },
  'error.DUPLICATE': {
    en: 'Duplicate value: {detail}',
    id: 'Nilai ganda: {detail}',
    fr: 'Valeur en double : {detail}',
  },
  'error.NOT_AVAILABLE': {
    en: 'This is not available in this version.',
    id: 'Fitur ini belum tersedia di versi ini.',
    fr: 'Cette fonction n’est pas disponible dans cette version.',
  },
  'error.UNKNOWN_FIELD': {
    en: 'Unknown field: {detail}',
    id: 'Isian tidak dikenal: {detail}',
    fr: 'Champ inconnu : {detail}',
  },
  'error.FORBIDDEN_KEY': {
    en: 'Field not allowed: {detail}',
    id: 'Isian tidak diizinkan: {detail}',
    fr: 'Champ non autorisé : {detail}',
  },
  'error.UNKNOWN_REFERENCE': {
    en: 'Unknown reference: {detail}',
    id: 'Referensi tidak dikenal: {detail}',
    fr: 'Référence inconnue : {detail}',
  },
  'error.INVALID_TYPE': {
    en: 'Invalid value type: {detail}',
    id: 'Jenis nilai tidak valid: {detail}',
    fr: 'Type de valeur invalide : {detail}',
  },
  'error.INVALID_ENUM': {
    en: 'Value not allowed: {detail}',
    id: 'Nilai tidak diizinkan: {detail}',
    fr: 'Valeur non autorisée : {detail}',
  },
  'error.INVALID_STRING': {
    en: 'Invalid text: {detail}',
    id: 'Teks tidak valid: {detail}',
    fr: 'Texte invalide : {detail}',
  },
  'error.INVALID_ARRAY': {
    en: 'Invalid list: {detail}',
    id: 'Daftar tidak valid: {detail}',
    fr: 'Liste invalide : {detail}',
  },
  'error.INVALID_ID': {
    en: 'Invalid identifier: {detail}',
    id: 'ID tidak valid: {detail}',
    fr: 'Identifiant invalide : {detail}',
  },
  'error.INVALID_NUMBER': {
    en: 'Invalid number: {detail}',
    id: 'Angka tidak valid: {detail}',
    fr: 'Nombre invalide : {detail}',
  },
  'error.INVALID_QUANTITY': {
    en: 'Invalid quantity: {detail}',
    id: 'Jumlah tidak valid: {detail}',
    fr: 'Quantité invalide : {detail}',
  },
  'error.INVALID_MONEY': {
    en: 'Invalid amount (whole IDR amount expected): {detail}',
    id: 'Nominal tidak valid (harus IDR tanpa desimal): {detail}',
    fr: 'Montant invalide (montant entier en IDR attendu) : {detail}',
  },
  'error.INVALID_CURRENCY': {
    en: 'Invalid currency code (three capital letters expected): {detail}',
    id: 'Kode mata uang tidak valid (tiga huruf besar): {detail}',
    fr: 'Code de devise invalide (trois majuscules attendues) : {detail}',
  },
  'error.INVALID_DATE': {
    en: 'Invalid date (YYYY-MM-DD expected).',
    id: 'Tanggal tidak valid (format TTTT-BB-HH).',
    fr: 'Date invalide (AAAA-MM-JJ attendu).',
  },
  'error.INVALID_TIME': {
    en: 'Invalid time (HH:MM expected).',
    id: 'Jam tidak valid (format JJ:MM).',
    fr: 'Heure invalide (HH:MM attendu).',
  },
  'error.INVALID_DAY': { en: 'Invalid weekday.', id: 'Hari tidak valid.', fr: 'Jour de la semaine invalide.' },
  'error.INVALID_EMAIL': {
    en: 'Invalid email address: {detail}',
    id: 'Alamat email tidak valid: {detail}',
    fr: 'Adresse e-mail invalide : {detail}',
  },
  'error.INVALID_PHONE_NUMBER': {
    en: 'Invalid phone number: digits, spaces, +, -, brackets or dots, at least 3 digits.',
    id: 'Nomor telepon tidak valid: angka, spasi, +, -, kurung atau titik, minimal 3 angka.',
    fr: 'Numéro de téléphone invalide : chiffres, espaces, +, -, parenthèses ou points, au moins 3 chiffres.',
  },
  'error.BLANK_NAME': {
    en: 'The name cannot be empty or only spaces.',
    id: 'Nama tidak boleh kosong atau hanya spasi.',
    fr: 'Le nom ne peut pas être vide ni fait que d’espaces.',
  },
  'error.INVALID_SCHEMA': {
    en: 'Invalid form field: {detail}',
    id: 'Isian formulir tidak valid: {detail}',
    fr: 'Champ de formulaire invalide : {detail}',
  },
  'error.PAYLOAD_TOO_DEEP': {
    en: 'The data sent is nested too deeply.',
    id: 'Data yang dikirim bersarang terlalu dalam.',
    fr: 'Les données envoyées sont trop imbriquées.',
  },
  'error.PAYLOAD_TOO_LARGE': {
    en: 'The data sent holds too many values.',
    id: 'Data yang dikirim berisi terlalu banyak nilai.',
    fr: 'Les données envoyées contiennent trop de valeurs.',
  },
  'error.COMMAND_EXISTS': {
    en: 'This operation was already recorded.',
    id: 'Data ini sudah tercatat.',
    fr: 'Cette opération est déjà enregistrée.',
  },
  'error.UNKNOWN_COMMAND': {
    en: 'Unknown operation. Update the app.',
    id: 'Data tidak dikenal. Perbarui aplikasi.',
    fr: 'Opération inconnue. Mettez l’application à jour.',
  },
  'error.INVALID_PHOTO': {
    en: 'Invalid photo. Take or choose an image on this device.',
    id: 'Foto tidak valid. Ambil atau pilih gambar di perangkat ini.',
    fr: 'Photo invalide. Prenez ou choisissez une image sur cet appareil.',
  },
  'error.PB1_INCLUDED': {
    en: 'An order tax is never included on its own: set the store prices to include taxes instead.',
    id: 'Pajak pesanan saja tidak dapat dimasukkan ke harga: atur harga toko agar termasuk pajak.',
    fr: 'Une taxe de commande n’est jamais incluse à elle seule : passez plutôt les prix de la boutique en TTC.',
  },
  'error.INVALID_TIMEZONE': {
    en: 'Invalid report time zone.',
    id: 'Zona waktu laporan tidak valid.',
    fr: 'Fuseau horaire du rapport invalide.',
  },
  'error.REQUIRED_FIELD': {
    en: 'Required field missing: {detail}',
    id: 'Isian wajib belum diisi: {detail}',
    fr: 'Champ obligatoire manquant : {detail}',
  },
  'error.INVALID_FIELD': {
    en: 'A value entered is not valid.',
    id: 'Ada isian yang tidak valid.',
    fr: 'Une valeur saisie est invalide.',
  },
  'error.INVALID_INTEGER': {
    en: 'Enter a whole number.',
    id: 'Isi bilangan bulat.',
    fr: 'Saisissez un nombre entier.',
  },
  'error.INVALID_NAME': { en: 'Enter a name.', id: 'Isi nama.', fr: 'Saisissez un nom.' },
  'error.UNKNOWN_STORE': {
    en: 'Unknown or inactive store.',
    id: 'Toko tidak dikenal atau nonaktif.',
    fr: 'Boutique inconnue ou inactive.',
  },
  'error.REASON_REQUIRED': { en: 'A reason is required.', id: 'Alasan wajib diisi.', fr: 'Un motif est obligatoire.' },
} satisfies TextRows
