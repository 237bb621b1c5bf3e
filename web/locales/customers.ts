import type { TextRows } from '../../shared/core/texts.ts'

/** What the customer list and a sale's customer say. */
export const customers = {
  // The customer list
  'customers.add': { en: 'Add a customer', id: 'Tambah pelanggan', fr: 'Ajouter un client' },
  'customers.search': { en: 'Name, phone, email…', id: 'Nama, telepon, email…', fr: 'Nom, téléphone, e-mail…' },
  'customers.loyalty': { en: 'Loyalty', id: 'Loyalitas', fr: 'Fidélité' },
  'customers.points': { en: '{points} pts', id: '{points} poin', fr: '{points} pts' },
  'customers.purchases': { en: 'Purchases', id: 'Pembelian', fr: 'Achats' },

  // The customer of the sale
  'customer.chooseTitle': { en: 'Choose a customer', id: 'Pilih pelanggan', fr: 'Choisir un client' },
  'customer.searchPlaceholder': {
    en: 'Name, phone (last 4 digits) or e-mail',
    id: 'Nama, 4 digit akhir HP, email',
    fr: 'Nom, téléphone (4 derniers chiffres) ou e-mail',
  },
  'customer.recent': { en: 'Recent', id: 'Terbaru', fr: 'Récent' },
  'customer.points': {
    en: { one: '{count} point', other: '{count} points' },
    id: '{count} poin',
    fr: { one: '{count} point', other: '{count} points' },
  },
  'customer.none': { en: 'No customers yet', id: 'Belum ada pelanggan', fr: 'Aucun client pour le moment' },
  'customer.noneHelp': {
    en: 'Add whoever comes back: their purchases and balance are kept here.',
    id: 'Tambahkan pelanggan tetap: pembelian dan saldonya tersimpan di sini.',
    fr: 'Ajoutez ceux qui reviennent : leurs achats et leur solde sont gardés ici.',
  },
  'customer.onlyOfTables': {
    en: 'No network: only guests of open orders are found here. Somebody at a till can add the others.',
    id: 'Jaringan terputus: di sini hanya ada pelanggan dari pesanan yang masih terbuka. Yang lain bisa ditambahkan di kasir.',
    fr: 'Pas de réseau : seuls les clients des commandes ouvertes se trouvent ici. Une caisse peut ajouter les autres.',
  },
  'customer.noMatch': {
    en: 'No customer matches “{text}”.',
    id: 'Tidak ada pelanggan yang cocok dengan “{text}”.',
    fr: 'Aucun client ne correspond à « {text} ».',
  },
  'customer.moreResults': {
    en: 'Showing {shown} of {total}. Type to narrow down.',
    id: 'Menampilkan {shown} dari {total}. Ketik untuk mempersempit.',
    fr: '{shown} sur {total} affichés. Tapez pour préciser.',
  },
  'customer.quickAdd': { en: 'Add “{text}”', id: 'Tambah “{text}”', fr: 'Ajouter « {text} »' },
  'customer.create': { en: 'Create a customer', id: 'Buat pelanggan', fr: 'Créer un client' },
  'customer.attach': { en: 'Add to ticket', id: 'Tambah ke pesanan', fr: 'Ajouter au ticket' },
  'customer.useInSale': { en: 'Add to sale', id: 'Tambah ke penjualan', fr: 'Ajouter à la vente' },
  'customer.edit': { en: 'Edit profile', id: 'Ubah profil', fr: 'Modifier la fiche' },
  'customer.contact': { en: 'Contact', id: 'Kontak', fr: 'Coordonnées' },
  'customer.loyaltyPoints': { en: 'Loyalty points', id: 'Poin loyalitas', fr: 'Points fidélité' },
  'customer.movesSince': {
    en: 'Since {date}; earlier ones are on the shop server.',
    id: 'Sejak {date}; yang lebih lama ada di server toko.',
    fr: 'Depuis le {date} ; les précédents sont sur le serveur de la boutique.',
  },
  'customer.purchases': { en: 'Purchases', id: 'Pembelian', fr: 'Achats' },
  'customer.totalSpent': { en: 'Total spent', id: 'Total belanja', fr: 'Total dépensé' },
  'customer.receipts': { en: 'Receipts', id: 'Struk', fr: 'Reçus' },
} satisfies TextRows
