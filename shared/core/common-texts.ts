import type { TextRows } from './texts.ts'

/** Texts that many screens share. */
export const common = {
  // Buttons
  'common.add': { en: 'Add', id: 'Tambah', fr: 'Ajouter' },
  'common.addPhoto': { en: 'Add a photo', id: 'Tambah foto', fr: 'Ajouter une photo' },
  'common.cancel': { en: 'Cancel', id: 'Batal', fr: 'Annuler' },
  'common.close': { en: 'Close', id: 'Tutup', fr: 'Fermer' },
  'common.delete': { en: 'Delete', id: 'Hapus', fr: 'Supprimer' },
  'common.edit': { en: 'Edit', id: 'Ubah', fr: 'Modifier' },
  'common.open': { en: 'Open', id: 'Buka', fr: 'Ouvrir' },
  'common.print': { en: 'Print', id: 'Cetak', fr: 'Imprimer' },
  'common.save': { en: 'Save', id: 'Simpan', fr: 'Enregistrer' },
  'common.search': { en: 'Search…', id: 'Cari…', fr: 'Rechercher…' },

  // Answers
  'common.yes': { en: 'Yes', id: 'Ya', fr: 'Oui' },
  'common.no': { en: 'No', id: 'Tidak', fr: 'Non' },
  'common.none': { en: 'None', id: 'Tidak ada', fr: 'Aucun' },
  'common.notApplicable': { en: 'Not applicable', id: 'Tidak berlaku', fr: 'Sans objet' },
  'common.other': { en: 'Other', id: 'Lainnya', fr: 'Autre' },
  'common.required': { en: '(required)', id: '(wajib)', fr: '(obligatoire)' },

  // Labels of fields and columns
  'common.address': { en: 'Address', id: 'Alamat', fr: 'Adresse' },
  'common.amount': { en: 'Amount', id: 'Nominal', fr: 'Montant' },
  'common.category': { en: 'Category', id: 'Kategori', fr: 'Catégorie' },
  'common.customer': { en: 'Customer', id: 'Pelanggan', fr: 'Client' },
  'common.walkIn': { en: 'Walk-in customer', id: 'Pelanggan umum', fr: 'Client de passage' },
  'common.date': { en: 'Date', id: 'Tanggal', fr: 'Date' },
  'common.description': { en: 'Description', id: 'Deskripsi', fr: 'Description' },
  'common.email': { en: 'Email', id: 'Email', fr: 'E-mail' },
  'common.fixedAmount': { en: 'Fixed amount', id: 'Nominal tetap', fr: 'Montant fixe' },
  'common.percent': { en: 'Percentage', id: 'Persentase', fr: 'Pourcentage' },
  'common.item': { en: 'Item', id: 'Produk', fr: 'Article' },
  'common.variant': { en: 'Variant', id: 'Varian', fr: 'Variante' },
  'common.noVariant': { en: 'No variant', id: 'Tanpa varian', fr: 'Sans variante' },
  'common.language': { en: 'Language', id: 'Bahasa', fr: 'Langue' },
  'common.name': { en: 'Name', id: 'Nama', fr: 'Nom' },
  'common.note': { en: 'Note', id: 'Catatan', fr: 'Note' },
  'common.notes': { en: 'Notes', id: 'Catatan', fr: 'Notes' },
  'common.operator': { en: 'Operator', id: 'Operator', fr: 'Opérateur' },
  'common.phone': { en: 'Phone', id: 'Telepon', fr: 'Téléphone' },
  'common.proof': { en: 'Proof', id: 'Bukti', fr: 'Preuve' },
  'common.quantity': { en: 'Quantity', id: 'Jumlah', fr: 'Quantité' },
  'common.reason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'common.actions': { en: 'Actions', id: 'Tindakan', fr: 'Actions' },
  'common.status': { en: 'Status', id: 'Status', fr: 'Statut' },
  'common.store': { en: 'Store', id: 'Toko', fr: 'Boutique' },
  'common.supplier': { en: 'Supplier', id: 'Pemasok', fr: 'Fournisseur' },
  'common.type': { en: 'Type', id: 'Jenis', fr: 'Type' },
  'common.value': { en: 'Value', id: 'Nilai', fr: 'Valeur' },
  /** Between a label and its value. */
  'common.colon': { en: ': ', id: ': ', fr: ' : ' },

  // Totals and counts
  'common.subtotal': { en: 'Subtotal', id: 'Subtotal', fr: 'Sous-total' },
  'common.taxes': { en: 'Taxes', id: 'Pajak', fr: 'Taxes' },
  'common.total': { en: 'Total', id: 'Total', fr: 'Total' },
  'common.items': {
    en: { one: '{count} item', other: '{count} items' },
    id: '{count} item',
    fr: { one: '{count} article', other: '{count} articles' },
  },
  'common.lines': {
    en: { one: '{count} line', other: '{count} lines' },
    id: '{count} macam',
    fr: { one: '{count} ligne', other: '{count} lignes' },
  },

  // Statuses
  'common.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'common.applied': { en: 'Applied', id: 'Diterapkan', fr: 'Appliqué' },
  'common.cancelled': { en: 'Cancelled', id: 'Dibatalkan', fr: 'Annulé' },
  'common.open.status': { en: 'Open', id: 'Terbuka', fr: 'Ouvert' },
  'common.received': { en: 'Received', id: 'Diterima', fr: 'Reçu' },

  // Orders and where they are prepared
  'common.dineIn': { en: 'Dine in', id: 'Makan di tempat', fr: 'Sur place' },
  'common.takeaway': { en: 'Takeaway', id: 'Bawa pulang', fr: 'À emporter' },
  'common.delivery': { en: 'Delivery', id: 'Antar', fr: 'Livraison' },
  'common.openTicket': { en: 'Open order', id: 'Pesanan terbuka', fr: 'Commande en cours' },
  'common.kitchen': { en: 'Kitchen', id: 'Dapur', fr: 'Cuisine' },
  'common.bar': { en: 'Bar', id: 'Bar', fr: 'Bar' },

  // Roles that every shop starts with
  'common.otherStaff': { en: 'Somebody else', id: 'Karyawan lain', fr: 'Quelqu’un d’autre' },
  'common.byItself': { en: 'Automatic', id: 'Otomatis', fr: 'Automatique' },
  'common.role.owner': { en: 'Owner', id: 'Pemilik', fr: 'Propriétaire' },
  'common.role.manager': { en: 'Manager', id: 'Manajer', fr: 'Responsable' },
  'common.role.cashier': { en: 'Cashier', id: 'Kasir', fr: 'Caissier' },
  'common.role.waiter': { en: 'Waiter', id: 'Pelayan', fr: 'Serveur' },
  'common.role.stock': { en: 'Stock', id: 'Stok', fr: 'Stock' },
  'common.role.timeclock': { en: 'Clock-in only', id: 'Absensi saja', fr: 'Pointage seul' },
} satisfies TextRows
