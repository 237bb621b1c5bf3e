import type { TextRows } from '../core/texts.ts'

/** Shifts and the drawer. */
export const cash = {
  'error.PHOTO_REQUIRED': {
    en: 'Take at least one proof photo.',
    id: 'Ambil minimal satu foto bukti.',
    fr: 'Prenez au moins une photo de preuve.',
  },
  'error.SHIFT_ALREADY_OPEN': {
    en: 'A shift is already open for this till or staff member.',
    id: 'Sudah ada shift terbuka di perangkat kasir ini atau untuk karyawan ini.',
    fr: 'Une session est déjà ouverte pour cette caisse ou ce membre de l’équipe.',
  },
  'error.SHIFT_EXISTS': {
    en: 'This shift is already recorded.',
    id: 'Shift ini sudah tercatat.',
    fr: 'Cette session est déjà enregistrée.',
  },
  'error.SHIFT_CLOSED': {
    en: 'This shift is closed. Open a new shift.',
    id: 'Shift ini sudah ditutup. Buka shift baru.',
    fr: 'Cette session est clôturée. Ouvrez une nouvelle session.',
  },
  'error.UNKNOWN_SHIFT': { en: 'Shift not found.', id: 'Shift tidak ditemukan.', fr: 'Session introuvable.' },
  'error.DIFFERENCE_REASON_REQUIRED': {
    en: 'The difference exceeds the store threshold: give the reason for the difference.',
    id: 'Selisih melebihi batas toko: isi alasan selisihnya.',
    fr: 'L’écart dépasse le seuil de la boutique : indiquez le motif de l’écart.',
  },
  'error.DENOMINATIONS_MISMATCH': {
    en: 'The notes and coins do not add up to the counted cash.',
    id: 'Jumlah uang kertas dan koin tidak sama dengan tunai yang dihitung.',
    fr: 'Les billets et les pièces ne font pas le total compté.',
  },
  'error.INVALID_COUNT': {
    en: 'Cash and account payments are not counted by slip: leave them out.',
    id: 'Tunai dan pembayaran ke akun tidak dihitung dari slip: kosongkan.',
    fr: 'Les espèces et les comptes ne se comptent pas par justificatif : laissez-les vides.',
  },
  'error.CASH_MOVE_EXISTS': {
    en: 'This cash movement is already recorded.',
    id: 'Kas masuk atau keluar ini sudah tercatat.',
    fr: 'Ce mouvement d’espèces est déjà enregistré.',
  },
  'error.INVALID_CASH_MOVE': {
    en: 'Only a cash out carries a category, a supplier or a photo.',
    id: 'Hanya kas keluar yang punya kategori, pemasok atau foto.',
    fr: 'Seule une sortie d’espèces porte une catégorie, un fournisseur ou une photo.',
  },
  'error.DRAWER_ALREADY_OPENED': {
    en: 'The drawer was already opened for this operation.',
    id: 'Laci sudah dibuka untuk tindakan ini.',
    fr: 'Le tiroir a déjà été ouvert pour cette opération.',
  },
  'error.DRAWER_OPENING_EXISTS': {
    en: 'This drawer opening is already recorded.',
    id: 'Pembukaan laci ini sudah tercatat.',
    fr: 'Cette ouverture du tiroir est déjà enregistrée.',
  },
  'error.DRAWER_NO_CASH': {
    en: 'Only a cash payment or refund opens the drawer.',
    id: 'Hanya pembayaran atau refund tunai yang membuka laci.',
    fr: 'Seul un paiement ou un remboursement en espèces ouvre le tiroir.',
  },
  'error.INVALID_DRAWER_OPENING': {
    en: 'Invalid drawer opening. Open the drawer from the till again.',
    id: 'Pembukaan laci tidak valid. Buka lagi dari kasir.',
    fr: 'Ouverture du tiroir invalide. Rouvrez-le depuis la caisse.',
  },
  'error.UNKNOWN_DRAWER_SOURCE': {
    en: 'The sale, refund or cash movement of this drawer opening was not found.',
    id: 'Penjualan, refund atau kas dari pembukaan laci ini tidak ditemukan.',
    fr: 'La vente, le remboursement ou le mouvement d’espèces de cette ouverture est introuvable.',
  },
  'error.UNKNOWN_STAFF': {
    en: 'Unknown or inactive staff member.',
    id: 'Karyawan tidak dikenal atau nonaktif.',
    fr: 'Membre de l’équipe inconnu ou inactif.',
  },
  'error.UNKNOWN_SUPPLIER': { en: 'Unknown supplier.', id: 'Pemasok tidak dikenal.', fr: 'Fournisseur inconnu.' },
} satisfies TextRows
