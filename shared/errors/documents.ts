import type { TextRows } from '../core/texts.ts'

/** Receipts, bills and their sending. */
export const documents = {
  'error.TICKET_NOT_BILLED': {
    en: 'This ticket has no bill to release.',
    id: 'Pesanan ini tidak punya tagihan untuk dibuka lagi.',
    fr: 'Ce ticket n’a pas d’addition à rouvrir.',
  },
  'error.INVALID_PAPER_WIDTH': {
    en: 'Paper width must be 58 or 80 mm.',
    id: 'Lebar kertas harus 58 atau 80 mm.',
    fr: 'La largeur du papier doit être de 58 ou 80 mm.',
  },
  'error.INVALID_PERIOD': {
    en: 'Choose a valid period (start before end, at most 93 days).',
    id: 'Pilih periode yang valid (awal sebelum akhir, maks. 93 hari).',
    fr: 'Choisissez une période valide (début avant la fin, 93 jours au plus).',
  },
  'error.INVALID_PHONE': {
    en: 'Invalid WhatsApp number: country code then number, digits only.',
    id: 'Nomor WhatsApp tidak valid: kode negara lalu nomor, hanya angka.',
    fr: 'Numéro WhatsApp invalide : indicatif du pays puis numéro, chiffres uniquement.',
  },
  'error.REPRINT_EXISTS': {
    en: 'This reprint is already recorded.',
    id: 'Cetak ulang ini sudah tercatat.',
    fr: 'Cette réimpression est déjà enregistrée.',
  },
  'error.RECEIPT_NOT_FOUND': {
    en: 'Receipt not found on the server.',
    id: 'Struk tidak ditemukan di server.',
    fr: 'Reçu introuvable sur le serveur.',
  },
  'error.RECEIPT_SALE_NOT_FOUND': {
    en: 'The server does not have this sale yet. Sync the till, then send the receipt again.',
    id: 'Server belum punya penjualan ini. Sinkronkan kasir, lalu kirim lagi struknya.',
    fr: 'Le serveur n’a pas encore cette vente. Synchronisez la caisse, puis renvoyez le reçu.',
  },
  'error.RECEIPT_INVALID_EMAIL': {
    en: 'Invalid e-mail address. Check it and send the receipt again.',
    id: 'Alamat email tidak valid. Periksa lalu kirim lagi struknya.',
    fr: 'Adresse e-mail invalide. Vérifiez-la et renvoyez le reçu.',
  },
  'error.RECEIPT_INVALID_SALE': {
    en: 'This sale cannot be sent as a receipt.',
    id: 'Penjualan ini tidak dapat dikirim sebagai struk.',
    fr: 'Cette vente ne peut pas être envoyée comme reçu.',
  },
  'error.RECEIPT_INVALID_REQUEST': {
    en: 'Invalid receipt request. Update the app.',
    id: 'Permintaan struk tidak valid. Perbarui aplikasi.',
    fr: 'Demande de reçu invalide. Mettez l’application à jour.',
  },
  'error.RECEIPT_INVALID_ID': {
    en: 'Invalid receipt reference.',
    id: 'Referensi struk tidak valid.',
    fr: 'Référence de reçu invalide.',
  },
  'error.RECEIPT_INVALID_LIMIT': {
    en: 'Too many receipts asked for at once.',
    id: 'Terlalu banyak struk diminta sekaligus.',
    fr: 'Trop de reçus demandés à la fois.',
  },
  'error.RECEIPT_REQUEST_CONFLICT': {
    en: 'This receipt was already sent with other content. Send it again.',
    id: 'Struk ini sudah dikirim dengan isi lain. Kirim lagi.',
    fr: 'Ce reçu a déjà été envoyé avec un autre contenu. Renvoyez-le.',
  },
  'error.RECEIPT_DELIVERY_UNKNOWN': {
    en: 'It is not known whether this receipt arrived. Ask the customer before sending it again.',
    id: 'Belum diketahui apakah struk ini sampai. Tanyakan ke pelanggan sebelum mengirim lagi.',
    fr: 'On ne sait pas si ce reçu est arrivé. Demandez au client avant de le renvoyer.',
  },
  'error.RECEIPT_RETRY_STATUS': {
    en: 'Only a receipt that failed to send can be sent again.',
    id: 'Hanya struk yang gagal terkirim yang dapat dikirim lagi.',
    fr: 'Seul un reçu dont l’envoi a échoué peut être renvoyé.',
  },
  'error.RECEIPT_TOO_LARGE': {
    en: 'This receipt is too large to send by e-mail.',
    id: 'Struk ini terlalu besar untuk dikirim lewat email.',
    fr: 'Ce reçu est trop volumineux pour un e-mail.',
  },
  'error.RECEIPT_WORKER_CLOSED': {
    en: 'Receipts cannot be sent right now. Try again later.',
    id: 'Struk tidak dapat dikirim saat ini. Coba lagi nanti.',
    fr: 'L’envoi des reçus est arrêté pour le moment. Réessayez plus tard.',
  },
} satisfies TextRows
