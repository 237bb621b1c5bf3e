import type { TextRows } from '../../shared/core/texts.ts'

/** The demo shop: its names are copied into the workspace when it opens, and stay in that language. */
export const demo = {
  'demo.ready': {
    en: 'The local demo is ready. Staff PIN: {pin}.',
    id: 'Demo lokal siap. PIN karyawan: {pin}.',
    fr: 'La démo locale est prête. Code PIN de l’équipe : {pin}.',
  },
  'demo.disconnectFirst': {
    en: 'Sign out of your workspace before opening the demo.',
    id: 'Keluar dari ruang kerja Anda sebelum membuka demo.',
    fr: 'Déconnectez-vous de votre espace avant d’ouvrir la démo.',
  },

  // The shop and what it sells
  'demo.seed.footer': {
    en: 'Thank you for your visit!',
    id: 'Terima kasih atas kunjungan Anda!',
    fr: 'Merci de votre visite !',
  },
  'demo.seed.store.main': { en: 'Main store', id: 'Toko utama', fr: 'Boutique principale' },
  'demo.seed.store.warehouse': { en: 'Warehouse', id: 'Gudang', fr: 'Entrepôt' },
  'demo.seed.category.drinks': { en: 'Drinks', id: 'Minuman', fr: 'Boissons' },
  'demo.seed.category.food': { en: 'Food', id: 'Makanan', fr: 'Cuisine' },
  'demo.seed.category.retail': { en: 'Shop', id: 'Oleh-oleh', fr: 'Boutique' },
  'demo.seed.item.coffee': { en: 'Caffe latte', id: 'Kopi latte', fr: 'Café latte' },
  'demo.seed.item.water': { en: 'Mineral water', id: 'Air mineral', fr: 'Eau minérale' },
  'demo.seed.item.juice': { en: 'Fresh juice', id: 'Jus segar', fr: 'Jus frais' },
  'demo.seed.item.tshirt': { en: 'Tobrena T-shirt', id: 'Kaos Tobrena', fr: 'T-shirt Tobrena' },
  'demo.seed.item.tote': { en: 'Canvas tote bag', id: 'Tas kanvas', fr: 'Sac en toile' },
  'demo.seed.item.bowl': { en: 'Bowl of the day', id: 'Bowl hari ini', fr: 'Bowl du jour' },
  'demo.seed.item.cake': { en: 'Homemade cake', id: 'Kue rumahan', fr: 'Gâteau maison' },
  'demo.seed.item.fruit': { en: 'Fruit by weight', id: 'Buah kiloan', fr: 'Fruits au poids' },
  'demo.seed.modifier.oat': { en: 'Oat milk', id: 'Susu oat', fr: 'Lait avoine' },

  // Discounts and refunds of its sales so far
  'demo.history.happyHour': { en: 'Happy hour', id: 'Happy hour', fr: 'Happy hour' },
  'demo.history.staff': { en: 'Staff', id: 'Staf', fr: 'Personnel' },
  'demo.history.regular': { en: 'Regular customer', id: 'Pelanggan tetap', fr: 'Client fidèle' },
  'demo.history.damaged': { en: 'Damaged packaging', id: 'Kemasan rusak', fr: 'Emballage abîmé' },
  'demo.history.wrongItem': { en: 'Wrong item', id: 'Salah produk', fr: 'Erreur d’article' },
  'demo.history.quality': { en: 'Quality issue', id: 'Masalah kualitas', fr: 'Problème de qualité' },
  'demo.history.changedMind': { en: 'Changed their mind', id: 'Berubah pikiran', fr: 'A changé d’avis' },
} satisfies TextRows
