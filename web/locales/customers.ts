import type { TextRows } from '../../shared/core/texts.ts'

/** What the customer list and the payment fields say. */
export const customers = {
  // The customer list
  'customers.add': { en: 'Add a customer', id: 'Tambah pelanggan', fr: 'Ajouter un client' },
  'customers.search': { en: 'Name, phone, email…', id: 'Nama, telepon, email…', fr: 'Nom, téléphone, e-mail…' },
  'customers.loyalty': { en: 'Loyalty', id: 'Loyalitas', fr: 'Fidélité' },
  'customers.points': { en: '{points} pts', id: '{points} poin', fr: '{points} pts' },
  'customers.purchases': { en: 'Purchases', id: 'Pembelian', fr: 'Achats' },
  // Payment fields
  'payment.method': { en: 'Payment method', id: 'Metode pembayaran', fr: 'Mode de paiement' },
  'payment.transfer': { en: 'Transfer', id: 'Transfer', fr: 'Virement' },
  'payment.taken': { en: 'Amount received', id: 'Nominal diterima', fr: 'Montant reçu' },
  'payment.received': { en: 'Amount received', id: 'Uang diterima', fr: 'Montant reçu' },
  'payment.edcReference': { en: 'EDC reference', id: 'No. ref EDC', fr: 'Référence TPE' },
  'payment.remove': { en: 'Remove payment', id: 'Hapus pembayaran', fr: 'Retirer le paiement' },
  // Payment methods in the settings
  'payment.addPresets': {
    en: 'Add Indonesian methods',
    id: 'Tambah metode Indonesia',
    fr: 'Ajouter les modes indonésiens',
  },
  'payment.presetsAdded': {
    en: { one: '{count} payment method added', other: '{count} payment methods added' },
    id: '{count} metode pembayaran ditambahkan',
    fr: { one: '{count} mode de paiement ajouté', other: '{count} modes de paiement ajoutés' },
  },
  'payment.surchargeFlagged': {
    en: 'A surcharge to the customer is not allowed on QRIS or card (PBI 23/6/PBI/2021 art. 52). These methods still add it to every sale until it is set to 0%:',
    id: 'Biaya tambahan ke pelanggan tidak diperbolehkan untuk QRIS atau kartu (PBI 23/6/PBI/2021 Pasal 52). Metode ini masih menambahkannya ke setiap penjualan sampai diatur ke 0%:',
    fr: 'Aucun supplément ne peut être demandé au client en QRIS ou par carte (PBI 23/6/PBI/2021 art. 52). Ces modes l’ajoutent encore à chaque vente tant qu’il n’est pas à 0 % :',
  },
} satisfies TextRows
