import type { TextRows } from '../../core/texts.ts'

/** Texts of the payments taken through a payment provider. */
export const texts = {
  'plugin.psp.name': {
    en: 'Integrated payments (QRIS)',
    id: 'Pembayaran terintegrasi (QRIS)',
    fr: 'Paiements intégrés (QRIS)',
  },
  'plugin.psp.description': {
    en: 'Dynamic QRIS through a payment provider (DOKU): paid automatically, late or double payments to reconcile.',
    id: 'QRIS dinamis lewat penyedia pembayaran (DOKU): lunas otomatis, pembayaran terlambat atau ganda untuk dicocokkan.',
    fr: 'QRIS dynamique par un prestataire de paiement (DOKU) : payé automatiquement, paiements tardifs ou doubles à rapprocher.',
  },
  'plugin.psp.setting.expiryMinutes': {
    en: 'Minutes a dynamic QR stays valid',
    id: 'Masa berlaku QR dinamis (menit)',
    fr: 'Minutes de validité d’un QR dynamique',
  },
  'plugin.psp.setting.pollAfterSeconds': {
    en: 'Seconds before the server asks the provider about a pending payment',
    id: 'Cek pembayaran tertunda setelah (detik)',
    fr: 'Vérifier un paiement en attente après (s)',
  },
  'plugin.psp.setting.staticWindowMinutes': {
    en: 'Minutes searched each side of a static QR payment',
    id: 'Rentang pencocokan QR statis (± menit)',
    fr: 'Recherche autour d’un QR statique (± min)',
  },

  // QR at the till
  'plugin.psp.qrLabel': { en: 'Dynamic QRIS to pay', id: 'QRIS dinamis untuk dibayar', fr: 'QRIS dynamique à payer' },
  'plugin.psp.scanHint': {
    en: 'Ask the customer to scan the QR with a banking or e-wallet app. The sale completes by itself once paid.',
    id: 'Minta pelanggan memindai QR dengan aplikasi bank atau dompet digital. Penjualan selesai sendiri setelah dibayar.',
    fr: 'Demandez au client de scanner le QR avec son application bancaire ou son portefeuille mobile. La vente se termine seule une fois payée.',
  },
  'plugin.psp.expiresIn': { en: 'Valid for {time}', id: 'Berlaku {time}', fr: 'Valable {time}' },
  'plugin.psp.issuer': { en: 'Issuer', id: 'Penerbit', fr: 'Émetteur' },
  'plugin.psp.check': { en: 'Check status', id: 'Cek status', fr: 'Vérifier l’état' },
  'plugin.psp.renew': { en: 'New QR', id: 'QR baru', fr: 'Nouveau QR' },
  'plugin.psp.static': { en: 'Use the static QR', id: 'Pakai QR statis', fr: 'Utiliser le QR statique' },
  'plugin.psp.staticNotice': {
    en: 'Automatic QRIS unavailable: use the static QR. This payment will be reconciled later.',
    id: 'QRIS otomatis tidak tersedia: pakai QR statis. Pembayaran ini akan dicocokkan nanti.',
    fr: 'QRIS automatique indisponible : utilisez le QR statique. Ce paiement sera rapproché plus tard.',
  },
  'plugin.psp.announce': {
    en: 'QRIS payment received, {amount}',
    id: 'Pembayaran QRIS diterima, {amount}',
    fr: 'Paiement QRIS reçu, {amount}',
  },
  'plugin.psp.waiting': { en: 'Waiting for payment', id: 'Menunggu pembayaran', fr: 'En attente du paiement' },
  'plugin.psp.paid': { en: 'Payment received', id: 'Pembayaran diterima', fr: 'Paiement reçu' },

  // Phases of a payment
  'plugin.psp.phase.waiting': { en: 'Waiting for payment', id: 'Menunggu pembayaran', fr: 'En attente du paiement' },
  'plugin.psp.phase.waiting.help': { en: 'Creating the QR…', id: 'Membuat QR…', fr: 'Création du QR…' },
  'plugin.psp.phase.paid': { en: 'Payment received', id: 'Pembayaran diterima', fr: 'Paiement reçu' },
  'plugin.psp.phase.paid.help': { en: 'Payment received.', id: 'Pembayaran diterima.', fr: 'Paiement reçu.' },
  'plugin.psp.phase.cancelling': { en: 'Cancellation requested', id: 'Pembatalan diminta', fr: 'Annulation demandée' },
  'plugin.psp.phase.cancelling.help': {
    en: 'Cancellation asked to the provider; the QR is no longer shown.',
    id: 'Pembatalan diminta ke penyedia; QR tidak ditampilkan lagi.',
    fr: 'Annulation demandée au prestataire ; le QR n’est plus affiché.',
  },
  'plugin.psp.phase.cancelled': { en: 'QR cancelled', id: 'QR dibatalkan', fr: 'QR annulé' },
  'plugin.psp.phase.cancelled.help': {
    en: 'The provider confirmed the cancellation: no money was taken.',
    id: 'Penyedia mengonfirmasi pembatalan: tidak ada uang yang diambil.',
    fr: 'Le prestataire a confirmé l’annulation : aucun argent n’a été prélevé.',
  },
  'plugin.psp.phase.expired': { en: 'QR expired', id: 'QR kedaluwarsa', fr: 'QR expiré' },
  'plugin.psp.phase.expired.help': {
    en: 'This QR is no longer valid: no money was taken.',
    id: 'QR ini tidak berlaku lagi: tidak ada uang yang diambil.',
    fr: 'Ce QR n’est plus valable : aucun argent n’a été prélevé.',
  },
  'plugin.psp.phase.failed': { en: 'Payment failed', id: 'Pembayaran gagal', fr: 'Échec du paiement' },
  'plugin.psp.phase.failed.help': {
    en: 'The provider refused this QR: no money was taken.',
    id: 'Penyedia menolak QR ini: tidak ada uang yang diambil.',
    fr: 'Le prestataire a refusé ce QR : aucun argent n’a été prélevé.',
  },
  'plugin.psp.phase.unknown': { en: 'Outcome unknown', id: 'Hasil tidak diketahui', fr: 'Résultat inconnu' },
  'plugin.psp.phase.unknown.help': {
    en: 'The payment provider did not answer. Check the status before trying another way.',
    id: 'Penyedia pembayaran tidak menjawab. Cek status sebelum mencoba cara lain.',
    fr: 'Le prestataire de paiement n’a pas répondu. Vérifiez l’état avant d’essayer autrement.',
  },
  'plugin.psp.phase.offline': { en: 'No connection', id: 'Tidak ada koneksi', fr: 'Pas de connexion' },
  'plugin.psp.phase.offline.help': {
    en: 'The till is offline: dynamic QRIS is unavailable.',
    id: 'Kasir sedang offline: QRIS dinamis tidak tersedia.',
    fr: 'La caisse est hors ligne : le QRIS dynamique est indisponible.',
  },

  // Payments to reconcile
  'plugin.psp.toReconcile': { en: 'To reconcile', id: 'Perlu dicocokkan', fr: 'À rapprocher' },
  'plugin.psp.reconcileCount': {
    en: '{count} to reconcile',
    id: '{count} perlu dicocokkan',
    fr: '{count} à rapprocher',
  },
  'plugin.psp.staticPending': {
    en: 'Static QR payment awaiting automatic matching',
    id: 'Pembayaran QR statis menunggu pencocokan otomatis',
    fr: 'Paiement par QR statique en attente de rapprochement automatique',
  },
  'plugin.psp.noteRequired': {
    en: 'Enter a reason (1–300 characters).',
    id: 'Isi alasan (1–300 karakter).',
    fr: 'Saisissez un motif (1–300 caractères).',
  },
} satisfies TextRows
