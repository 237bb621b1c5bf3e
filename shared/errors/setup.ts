import type { TextRows } from '../core/texts.ts'

/** Setting up a shop: configuration, imports and archives. */
export const setup = {
  'error.FISCAL_PERIOD_CLOSED': {
    en: 'This month is closed: its declared figures no longer change (a late sale goes to the next month’s regularisation).',
    id: 'Bulan ini sudah ditutup: angka yang dilaporkan tidak berubah lagi (penjualan terlambat masuk ke pembetulan bulan berikutnya).',
    fr: 'Ce mois est clôturé : ses chiffres déclarés ne changent plus (une vente tardive passe à la régularisation du mois suivant).',
  },
  'error.IMPORT_AI_UNAVAILABLE': {
    en: 'Menu import is not enabled on this instance.',
    id: 'Impor menu tidak aktif di server ini.',
    fr: 'L’import de menu n’est pas activé sur ce serveur.',
  },
  'error.IMPORT_QUOTA_REACHED': {
    en: 'This month’s import quota is used up.',
    id: 'Kuota impor bulan ini sudah habis.',
    fr: 'Le quota d’import de ce mois est épuisé.',
  },
  'error.IMPORT_TOO_MANY_PAGES': {
    en: 'Too many pages for one import.',
    id: 'Terlalu banyak halaman untuk satu impor.',
    fr: 'Trop de pages pour un seul import.',
  },
  'error.IMPORT_JOB_UNKNOWN': {
    en: 'This import no longer exists (kept 30 days).',
    id: 'Impor ini sudah tidak ada (disimpan 30 hari).',
    fr: 'Cet import n’existe plus (conservé 30 jours).',
  },
  'error.IMPORT_TIMEOUT': {
    en: 'Reading took too long. Try again.',
    id: 'Pembacaan terlalu lama. Coba lagi.',
    fr: 'La lecture a pris trop de temps. Réessayez.',
  },
  'error.IMPORT_EXTRACTION_FAILED': {
    en: 'The menu could not be read. Try a clearer photo.',
    id: 'Menu tidak dapat dibaca. Coba foto yang lebih jelas.',
    fr: 'Le menu n’a pas pu être lu. Essayez une photo plus nette.',
  },
  'error.IMPORT_DRAFT_INVALID': {
    en: 'The imported menu draft is invalid. Check the lines marked in red.',
    id: 'Draf menu yang diimpor tidak valid. Periksa baris bertanda merah.',
    fr: 'Le brouillon du menu importé est invalide. Vérifiez les lignes marquées en rouge.',
  },
  'error.IMPORT_NAME_MISSING': {
    en: 'The item has no name.',
    id: 'Produk ini tidak punya nama.',
    fr: 'L’article n’a pas de nom.',
  },
  'error.IMPORT_PRICE_UNREADABLE': {
    en: 'Price unreadable. Enter it.',
    id: 'Harga tidak terbaca. Isi sendiri.',
    fr: 'Prix illisible. Saisissez-le.',
  },
  'error.IMPORT_FOREIGN_CURRENCY': {
    en: 'Price is not in rupiah, line skipped.',
    id: 'Harga bukan dalam rupiah, baris dilewati.',
    fr: 'Prix hors roupie, ligne ignorée.',
  },
  'error.CONFIG_INVALID': {
    en: 'This file is not a valid Tobrena configuration.',
    id: 'File ini bukan konfigurasi Tobrena yang valid.',
    fr: 'Ce fichier n’est pas une configuration Tobrena valide.',
  },
  'error.CONFIG_VERSION_UNSUPPORTED': {
    en: 'This configuration file comes from a newer version: update Tobrena first.',
    id: 'File konfigurasi ini dari versi yang lebih baru: perbarui Tobrena dulu.',
    fr: 'Ce fichier de configuration vient d’une version plus récente : mettez d’abord Tobrena à jour.',
  },
  'error.INVALID_ARCHIVE': {
    en: 'Inconsistent archived receipt (lines, taxes or payments).',
    id: 'Struk arsip tidak konsisten (baris, pajak atau pembayaran).',
    fr: 'Reçu archivé incohérent (lignes, taxes ou paiements).',
  },
  'error.ARCHIVE_PAYMENT_MISMATCH': {
    en: 'Archived receipt payments must match its total exactly.',
    id: 'Pembayaran struk arsip harus sama persis dengan totalnya.',
    fr: 'Les paiements d’un reçu archivé doivent égaler exactement son total.',
  },
  'error.UNKNOWN_ENTITY': {
    en: 'This kind of data cannot be changed.',
    id: 'Jenis data ini tidak dapat diubah.',
    fr: 'Ce type de données ne peut pas être modifié.',
  },
  'error.DELETE_BLOCKED': {
    en: 'This record is still in use (items, sales, stock, tickets or documents) and cannot be deleted. Deactivate it instead.',
    id: 'Data ini masih dipakai (produk, penjualan, stok, pesanan atau dokumen) dan tidak dapat dihapus. Nonaktifkan saja.',
    fr: 'Cette fiche sert encore (articles, ventes, stock, tickets ou documents) et ne peut pas être supprimée. Désactivez-la.',
  },
  'error.IMPORT_JOB_SENT': {
    en: 'This import was already sent.',
    id: 'Impor ini sudah dikirim.',
    fr: 'Cet import a déjà été envoyé.',
  },
} satisfies TextRows
