import type { TextRows } from '../core/texts.ts'

/** Reports and exports. */
export const reports = {
  'error.INVALID_FILTER': {
    en: 'The report filters are invalid.',
    id: 'Filter laporan tidak valid.',
    fr: 'Les filtres du rapport sont invalides.',
  },
  'error.INVALID_REPORT_AMOUNT': {
    en: 'A report amount is invalid.',
    id: 'Ada nominal laporan yang tidak valid.',
    fr: 'Un montant du rapport est invalide.',
  },
  'error.INVALID_REPORT_DATE': {
    en: 'A sale in the report has an invalid date.',
    id: 'Ada penjualan di laporan dengan tanggal tidak valid.',
    fr: 'Une vente du rapport a une date invalide.',
  },
  'error.INVALID_REPORT_QUANTITY': {
    en: 'A receipt quantity in the report is invalid.',
    id: 'Ada jumlah struk di laporan yang tidak valid.',
    fr: 'Une quantité de reçu du rapport est invalide.',
  },
  'error.INVALID_REPORT_TYPE': {
    en: 'Unknown financial document type in the report.',
    id: 'Jenis dokumen keuangan tidak dikenal di laporan.',
    fr: 'Type de document financier inconnu dans le rapport.',
  },
  'error.REPORT_OVERFLOW': {
    en: 'A report amount is too large to compute.',
    id: 'Ada nominal laporan yang terlalu besar untuk dihitung.',
    fr: 'Un montant du rapport est trop grand pour être calculé.',
  },
} satisfies TextRows
