import type { TextRows } from '../../shared/core/texts.ts'

/** Stock levels, stock documents, restocking, purchase orders and labels. */
export const stock = {
  // Stock levels page
  'inventory.adjust': { en: 'Adjust stock', id: 'Sesuaikan stok', fr: 'Ajuster le stock' },
  'inventory.adjustShort': { en: 'Adjust', id: 'Sesuaikan', fr: 'Ajuster' },
  'inventory.count': { en: 'Do a stock count', id: 'Lakukan stok opname', fr: 'Faire un inventaire' },
  'inventory.search': { en: 'Search an item…', id: 'Cari produk…', fr: 'Rechercher un article…' },
  'inventory.current': { en: 'Current stock', id: 'Stok saat ini', fr: 'Stock actuel' },
  'inventory.threshold': { en: 'Alert threshold', id: 'Batas peringatan', fr: 'Seuil d’alerte' },
  'inventory.value': { en: 'Value at cost', id: 'Nilai menurut HPP', fr: 'Valeur au coût' },
  'inventory.movements': { en: 'Latest movements', id: 'Mutasi terakhir', fr: 'Derniers mouvements' },
  'inventory.movement': { en: 'Movement', id: 'Mutasi', fr: 'Mouvement' },
  'inventory.reasonCol': { en: 'Reason', id: 'Alasan', fr: 'Motif' },

  // Kinds of stock movement; a kind without a row here shows its code
  'movement.sale': { en: 'Sale', id: 'Penjualan', fr: 'Vente' },
  'movement.refund': { en: 'Refund', id: 'Refund', fr: 'Remboursement' },
  'movement.adjustment': { en: 'Adjustment', id: 'Penyesuaian', fr: 'Ajustement' },
  'movement.delivery': { en: 'Delivery', id: 'Pengiriman', fr: 'Livraison' },
  'movement.reception': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'movement.inventory_count': { en: 'Stock count', id: 'Stok opname', fr: 'Inventaire' },
  'movement.stock_op': { en: 'Stock operation', id: 'Operasi stok', fr: 'Opération de stock' },
  'movement.transfer_in': { en: 'Transfer in', id: 'Transfer masuk', fr: 'Transfert entrant' },
  'movement.transfer_out': { en: 'Transfer out', id: 'Transfer keluar', fr: 'Transfert sortant' },
  'movement.transfer_shipped': { en: 'Transfer shipped', id: 'Transfer dikirim', fr: 'Transfert expédié' },
  'movement.transfer_received': { en: 'Transfer received', id: 'Transfer diterima', fr: 'Transfert reçu' },
  'movement.transfer_cancelled': { en: 'Transfer cancelled', id: 'Transfer dibatalkan', fr: 'Transfert annulé' },
  'movement.staff_transfer_shipped': { en: 'Transfer shipped', id: 'Transfer dikirim', fr: 'Transfert expédié' },
  'movement.staff_transfer_received': { en: 'Transfer received', id: 'Transfer diterima', fr: 'Transfert reçu' },
  'movement.staff_transfer_cancelled': { en: 'Transfer cancelled', id: 'Transfer dibatalkan', fr: 'Transfert annulé' },

  // Stock card: tabs, filters and figures
  'stockcard.levels': { en: 'Stock levels', id: 'Jumlah stok', fr: 'Niveaux de stock' },
  'stockcard.movements': { en: 'Movements', id: 'Mutasi', fr: 'Mouvements' },
  'stockcard.valuation': { en: 'Valuation', id: 'Nilai stok', fr: 'Valorisation' },
  'stockcard.filter.all': { en: 'All items', id: 'Semua produk', fr: 'Tous les articles' },
  'stockcard.filter.low': { en: 'Low stock', id: 'Stok menipis', fr: 'Stock bas' },
  'stockcard.filter.out': { en: 'Out of stock', id: 'Stok habis', fr: 'En rupture' },
  'stockcard.filter.none': { en: 'Without cost', id: 'Tanpa HPP', fr: 'Sans coût' },
  'stockcard.status.ok': { en: 'In stock', id: 'Tersedia', fr: 'En stock' },
  'stockcard.status.low': { en: 'Low stock', id: 'Stok menipis', fr: 'Stock bas' },
  'stockcard.status.out': { en: 'Out of stock', id: 'Stok habis', fr: 'En rupture' },
  'stockcard.source.item': { en: 'Item threshold', id: 'Batas produk', fr: 'Seuil de l’article' },
  'stockcard.source.shop': { en: 'Global setting', id: 'Pengaturan umum', fr: 'Réglage général' },
  'stockcard.source.default': { en: 'Default threshold', id: 'Batas bawaan', fr: 'Seuil par défaut' },
  'stockcard.thresholdHelp': {
    en: 'Default for items without their own threshold. 0 disables low-stock alerts; out-of-stock alerts remain.',
    id: 'Berlaku untuk produk tanpa batas sendiri. 0 mematikan peringatan stok menipis; peringatan stok habis tetap ada.',
    fr: 'Vaut pour les articles sans seuil propre. 0 coupe les alertes de stock bas ; les alertes de rupture restent.',
  },
  'stockcard.costing': {
    en: 'Costing for future sales',
    id: 'Perhitungan HPP penjualan berikutnya',
    fr: 'Calcul du coût des prochaines ventes',
  },
  'stockcard.costing.standard': { en: 'Reference cost', id: 'HPP acuan', fr: 'Coût de référence' },
  'stockcard.costing.average': {
    en: 'Moving average cost',
    id: 'HPP rata-rata bergerak',
    fr: 'Coût moyen pondéré (CMP)',
  },
  'stockcard.choose': { en: 'Choose an item', id: 'Pilih produk', fr: 'Choisir un article' },
  'stockcard.all': { en: 'All variants', id: 'Semua varian', fr: 'Toutes les variantes' },
  'stockcard.typesHelp': {
    en: 'Movement codes, separated by commas (for example purchase_receipt, sale).',
    id: 'Kode mutasi, dipisahkan koma (misalnya purchase_receipt, sale).',
    fr: 'Codes de mouvement, séparés par des virgules (par exemple purchase_receipt, sale).',
  },
  'stockcard.from': { en: 'From', id: 'Dari', fr: 'Du' },
  'stockcard.to': { en: 'To', id: 'Sampai', fr: 'Au' },
  'stockcard.asOf': {
    en: 'At date (blank = current)',
    id: 'Per tanggal (kosong = saat ini)',
    fr: 'À la date (vide = actuel)',
  },
  'stockcard.opening': { en: 'Opening stock', id: 'Stok awal', fr: 'Stock initial' },
  'stockcard.closing': { en: 'Closing stock', id: 'Stok akhir', fr: 'Stock final' },
  'stockcard.balanceHelp': {
    en: 'Balances include every movement in the period, even when filtering type or reason.',
    id: 'Saldo mencakup semua mutasi dalam periode, juga saat jenis atau alasan difilter.',
    fr: 'Les soldes comptent tous les mouvements de la période, même avec un filtre de type ou de motif.',
  },
  'stockcard.actor': { en: 'Operator', id: 'Operator', fr: 'Opérateur' },
  'stockcard.in': { en: 'In', id: 'Masuk', fr: 'Entrée' },
  'stockcard.out': { en: 'Out', id: 'Keluar', fr: 'Sortie' },
  'stockcard.balance': { en: 'Balance', id: 'Saldo', fr: 'Solde' },
  'stockcard.average': { en: 'Average cost', id: 'HPP rata-rata', fr: 'Coût moyen (CMP)' },
  'stockcard.estimated': { en: 'Estimated', id: 'Perkiraan', fr: 'Estimé' },
  'stockcard.withoutCost': { en: 'Without cost', id: 'Tanpa HPP', fr: 'Sans coût' },
  'stockcard.retail': { en: 'Retail value', id: 'Nilai jual', fr: 'Valeur de vente' },
  'stockcard.noCategory': { en: 'No category', id: 'Tanpa kategori', fr: 'Sans catégorie' },
  'stockcard.previous': { en: 'Previous', id: 'Sebelumnya', fr: 'Précédent' },
  'stockcard.next': { en: 'Next', id: 'Berikutnya', fr: 'Suivant' },
  'stockcard.loading': {
    en: 'Loading stock history',
    id: 'Memuat riwayat stok',
    fr: 'Chargement de l’historique du stock',
  },
  'stockcard.refresh': { en: 'Retry', id: 'Coba lagi', fr: 'Réessayer' },
  'stockcard.ownerOnly': {
    en: 'Full stock history requires an owner session.',
    id: 'Riwayat stok lengkap hanya untuk sesi pemilik.',
    fr: 'L’historique complet du stock demande une session propriétaire.',
  },
  'stockcard.online': {
    en: 'Connect to load the complete stock history.',
    id: 'Sambungkan ke internet untuk memuat riwayat stok lengkap.',
    fr: 'Connectez-vous pour charger tout l’historique du stock.',
  },
  'stockcard.exportFailed': { en: 'Stock export failed.', id: 'Ekspor stok gagal.', fr: 'L’export du stock a échoué.' },
  'stockcard.recent': {
    en: 'Last 20 movements available on this till. Hold an item tile to open this panel.',
    id: '20 mutasi terakhir yang ada di kasir ini. Tahan kotak produk untuk membuka panel ini.',
    fr: '20 derniers mouvements connus de cette caisse. Maintenez la tuile d’un article pour ouvrir ce panneau.',
  },

  // Goods receipt with landed costs
  'stockcard.new': { en: 'New', id: 'Baru', fr: 'Nouveau' },
  'stockcard.receive': {
    en: 'Receive with landed costs',
    id: 'Terima barang dengan biaya tambahan',
    fr: 'Réceptionner avec les frais',
  },
  'stockcard.confirmReceipt': { en: 'Confirm receipt', id: 'Konfirmasi penerimaan', fr: 'Valider la réception' },
  'stockcard.landed': { en: 'Landed costs', id: 'Biaya tambahan', fr: 'Frais d’approche' },
  'stockcard.chargeLabel': { en: 'Charge description', id: 'Keterangan biaya', fr: 'Libellé des frais' },
  'stockcard.chargeAmount': { en: 'Charge amount', id: 'Jumlah biaya', fr: 'Montant des frais' },
  'stockcard.allocation': { en: 'Allocate charges by', id: 'Bagi biaya menurut', fr: 'Répartir les frais selon' },
  'stockcard.allocation.value': { en: 'Line value', id: 'Nilai baris', fr: 'Valeur de la ligne' },
  'stockcard.allocation.quantity': { en: 'Quantity', id: 'Jumlah', fr: 'Quantité' },
  'stockcard.preview': { en: 'Preview costs', id: 'Lihat HPP baru', fr: 'Prévisualiser les coûts' },
  'stockcard.costChange': {
    en: 'Average cost {before} → {after}',
    id: 'HPP rata-rata {before} → {after}',
    fr: 'Coût moyen {before} → {after}',
  },
  'stockcard.totalPaid': {
    en: 'Total including charges',
    id: 'Total termasuk biaya tambahan',
    fr: 'Total, frais compris',
  },
  'stockcard.receipt': { en: 'Goods receipt', id: 'Bukti penerimaan barang', fr: 'Bon de réception' },
  'stockcard.landedUnit': {
    en: 'Landed unit cost',
    id: 'HPP satuan termasuk biaya',
    fr: 'Coût unitaire, frais compris',
  },
  'stockcard.print': { en: 'Print receipt', id: 'Cetak bukti penerimaan', fr: 'Imprimer le bon' },
  'stockcard.popup': {
    en: 'Allow the print window to open.',
    id: 'Izinkan jendela cetak terbuka.',
    fr: 'Autorisez l’ouverture de la fenêtre d’impression.',
  },

  // Stock counts
  'stockcard.countMode': { en: 'Count mode', id: 'Cara hitung', fr: 'Mode de comptage' },
  'stockcard.countMode.partial': { en: 'Partial count', id: 'Hitung sebagian', fr: 'Comptage partiel' },
  'stockcard.countMode.full': { en: 'Full count', id: 'Hitung semua', fr: 'Comptage complet' },
  'stockcard.uncounted': { en: 'Uncounted items', id: 'Barang belum dihitung', fr: 'Articles non comptés' },
  'stockcard.decision': { en: 'Uncounted stock', id: 'Stok yang belum dihitung', fr: 'Stock non compté' },
  'stockcard.decision.choose': {
    en: 'Choose before applying',
    id: 'Pilih sebelum menerapkan',
    fr: 'Choisir avant d’appliquer',
  },
  'stockcard.decision.zero': { en: 'Set to zero', id: 'Jadikan nol', fr: 'Mettre à zéro' },
  'stockcard.decision.keep': {
    en: 'Keep current stock',
    id: 'Pertahankan stok saat ini',
    fr: 'Garder le stock actuel',
  },

  // Adjustment and direct transfer
  'stock.adjustTitle': { en: 'Adjust stock', id: 'Sesuaikan stok', fr: 'Ajuster le stock' },
  'stock.delta': { en: 'Stock change', id: 'Perubahan stok', fr: 'Variation du stock' },
  'stock.deltaHelp': {
    en: 'A negative value removes stock; a positive value adds it.',
    id: 'Nilai negatif mengurangi stok; nilai positif menambahnya.',
    fr: 'Une valeur négative retire du stock ; une valeur positive en ajoute.',
  },
  'stock.deltaZero': {
    en: 'The change cannot be zero.',
    id: 'Perubahan tidak boleh nol.',
    fr: 'La variation ne peut pas être nulle.',
  },
  'stock.adjusted': { en: 'Stock adjusted.', id: 'Stok disesuaikan.', fr: 'Stock ajusté.' },
  'stock.transferTitle': { en: 'Transfer stock', id: 'Transfer stok', fr: 'Transférer du stock' },
  'stock.fromStore': { en: 'From store', id: 'Dari toko', fr: 'Depuis la boutique' },
  'stock.toStore': { en: 'To store', id: 'Ke toko', fr: 'Vers la boutique' },
  'stock.transferred': {
    en: 'Stock transfer recorded.',
    id: 'Transfer stok tercatat.',
    fr: 'Transfert de stock enregistré.',
  },
  'stock.needTwoStores': {
    en: 'Create a second store in Settings → Stores before transferring stock.',
    id: 'Buat toko kedua di Pengaturan → Toko sebelum mentransfer stok.',
    fr: 'Créez une deuxième boutique dans Réglages → Boutiques avant de transférer du stock.',
  },

  // Stock documents
  'doc.title': { en: 'Stock document', id: 'Dokumen stok', fr: 'Document de stock' },
  'doc.newTitle': { en: 'New document', id: 'Dokumen baru', fr: 'Nouveau document' },
  'doc.section.details': { en: 'Details', id: 'Detail', fr: 'Détails' },
  'doc.reference': { en: 'Reference', id: 'Referensi', fr: 'Référence' },
  'doc.type': { en: 'Document type', id: 'Jenis dokumen', fr: 'Type de document' },
  'doc.toStore': { en: 'Destination store', id: 'Toko tujuan', fr: 'Boutique de destination' },
  'doc.lines': { en: 'Document lines', id: 'Baris dokumen', fr: 'Lignes du document' },
  'doc.lineItem': { en: 'Document item', id: 'Produk di dokumen', fr: 'Article du document' },
  'doc.lineVariant': { en: 'Document variant', id: 'Varian di dokumen', fr: 'Variante du document' },
  'doc.unitCost': { en: 'Unit cost', id: 'Harga beli satuan', fr: 'Coût unitaire' },
  'doc.removeLine': { en: 'Remove line', id: 'Hapus baris', fr: 'Retirer la ligne' },
  'doc.lineRequired': {
    en: 'Add at least one line.',
    id: 'Tambahkan minimal satu baris.',
    fr: 'Ajoutez au moins une ligne.',
  },
  'doc.photo': { en: 'Proof (image)', id: 'Bukti (gambar)', fr: 'Justificatif (image)' },
  'doc.addProof': { en: 'Add proof', id: 'Tambah bukti', fr: 'Ajouter un justificatif' },
  'doc.saveSubmit': { en: 'Save document', id: 'Simpan dokumen', fr: 'Enregistrer le document' },
  'doc.saved': { en: 'Document saved.', id: 'Dokumen disimpan.', fr: 'Document enregistré.' },
  'doc.appliedNotice': {
    en: 'This document has been applied to stock. Its history is kept.',
    id: 'Dokumen ini sudah diterapkan ke stok. Riwayatnya tetap disimpan.',
    fr: 'Ce document a été appliqué au stock. Son historique est conservé.',
  },

  // Restocking page
  'rp.subtitle': { en: 'Restocking for {store}.', id: 'Restok untuk {store}.', fr: 'Réassort de {store}.' },
  'rp.tab.restok': { en: 'Restock', id: 'Restok', fr: 'Réassort' },
  'rp.tab.toorder': { en: 'To order', id: 'Perlu dipesan', fr: 'À commander' },
  'rp.tab.orders': { en: 'Purchase orders', id: 'Pesanan beli', fr: 'Bons de commande' },
  'rp.tab.dormant': { en: 'Dormant', id: 'Tidak laku', fr: 'Dormants' },
  'rp.tab.rules': { en: 'Min / max', id: 'Min / maks', fr: 'Min / max' },
  'rp.loading': { en: 'Loading…', id: 'Memuat…', fr: 'Chargement…' },
  'rp.source': { en: 'Take from', id: 'Ambil dari', fr: 'Prendre dans' },
  'rp.sourceHelp': {
    en: 'Leave empty if this store is not restocked from another.',
    id: 'Kosongkan jika stok toko ini tidak diambil dari toko lain.',
    fr: 'Laissez vide si cette boutique n’est pas réassortie par une autre.',
  },
  'rp.chooseSource': { en: 'Choose a store', id: 'Pilih toko', fr: 'Choisir une boutique' },
  'rp.noSource': {
    en: 'Choose which store to take the stock from.',
    id: 'Pilih toko asal stok.',
    fr: 'Choisissez la boutique où prendre le stock.',
  },
  'rp.method': { en: 'Method', id: 'Metode', fr: 'Méthode' },
  'rp.methodHelp': {
    en: 'Recent sales, or fill up to the max rule.',
    id: 'Penjualan terakhir, atau isi sampai batas maks.',
    fr: 'Ventes récentes, ou remplir jusqu’au max.',
  },
  'rp.method.sales': { en: 'Recent sales', id: 'Penjualan terakhir', fr: 'Ventes récentes' },
  'rp.method.sales.help': {
    en: 'Covers the days of sales you usually keep.',
    id: 'Mencukupi stok untuk jumlah hari penjualan yang biasa Anda simpan.',
    fr: 'Couvre les jours de vente que vous gardez d’habitude.',
  },
  'rp.method.max': { en: 'Fill up to max', id: 'Isi sampai maks', fr: 'Remplir au max' },
  'rp.method.max.help': {
    en: 'Fills each item up to its max rule.',
    id: 'Mengisi tiap produk sampai batas maks.',
    fr: 'Remplit chaque article jusqu’à son max.',
  },
  'rp.proposal': { en: 'Proposal from {source}', id: 'Usulan dari {source}', fr: 'Proposition depuis {source}' },
  'rp.basis.sales': {
    en: 'Based on sales since {since}.',
    id: 'Berdasarkan penjualan sejak {since}.',
    fr: 'D’après les ventes depuis le {since}.',
  },
  'rp.basis.max': {
    en: 'Filled to the max rule (since {since}).',
    id: 'Diisi sampai batas maks (sejak {since}).',
    fr: 'Rempli jusqu’au max (depuis le {since}).',
  },
  'rp.lineHelp': {
    en: 'In store {stock} · coming {incoming} · at source {source} · needed {need}',
    id: 'Di toko {stock} · akan datang {incoming} · di toko asal {source} · perlu {need}',
    fr: 'En boutique {stock} · en route {incoming} · à la source {source} · besoin {need}',
  },
  'rp.skipped': {
    en: { one: '{count} line skipped: pick a variant first.', other: '{count} lines skipped: pick a variant first.' },
    id: '{count} baris dilewati: pilih varian dulu.',
    fr: {
      one: '{count} ligne ignorée : choisissez d’abord une variante.',
      other: '{count} lignes ignorées : choisissez d’abord une variante.',
    },
  },
  'rp.nothing': {
    en: 'Nothing to move: the store is stocked.',
    id: 'Tidak ada yang perlu dipindah: stok toko cukup.',
    fr: 'Rien à déplacer : la boutique est approvisionnée.',
  },
  'rp.send': { en: 'Request transfer', id: 'Minta transfer', fr: 'Demander le transfert' },
  'rp.sent': {
    en: { one: 'Transfer requested ({count} line)', other: 'Transfer requested ({count} lines)' },
    id: 'Transfer diminta ({count} baris)',
    fr: { one: 'Transfert demandé ({count} ligne)', other: 'Transfert demandé ({count} lignes)' },
  },
  'rp.toOrderLeft': {
    en: { one: '{count} line still to order', other: '{count} lines still to order' },
    id: '{count} baris masih perlu dipesan',
    fr: { one: '{count} ligne encore à commander', other: '{count} lignes encore à commander' },
  },
  'rp.toOrderLeftHelp': {
    en: 'The source does not have enough.',
    id: 'Stok di toko asal tidak cukup.',
    fr: 'La source n’en a pas assez.',
  },

  // Order suggestions
  'rp.nothingToOrder': {
    en: 'Nothing to order right now.',
    id: 'Belum ada yang perlu dipesan.',
    fr: 'Rien à commander pour le moment.',
  },
  'rp.suppliers': { en: 'Suppliers', id: 'Pemasok', fr: 'Fournisseurs' },
  'rp.noSupplier': { en: 'No supplier', id: 'Tanpa pemasok', fr: 'Sans fournisseur' },
  'rp.noSupplierHelp': {
    en: 'These items have no supplier: set one on the item to order.',
    id: 'Produk ini belum punya pemasok: isi di produknya untuk memesan.',
    fr: 'Ces articles n’ont pas de fournisseur : indiquez-en un sur l’article pour commander.',
  },
  'rp.orderLineHelp': {
    en: 'In store {stock} · coming {incoming} · target {target} · {cost} each · pack of {pack}',
    id: 'Di toko {stock} · akan datang {incoming} · target {target} · {cost} per satuan · isi {pack}',
    fr: 'En boutique {stock} · en route {incoming} · cible {target} · {cost} pièce · lot de {pack}',
  },
  'rp.insufficient': { en: 'Not enough history', id: 'Riwayat belum cukup', fr: 'Historique insuffisant' },
  'rp.insufficientHelp': {
    en: 'These items sold too little to be ordered automatically.',
    id: 'Produk ini terlalu jarang terjual untuk dipesan otomatis.',
    fr: 'Ces articles se vendent trop peu pour être commandés automatiquement.',
  },
  'rp.insufficientRow': {
    en: 'Sold {sold} over {days} days',
    id: 'Terjual {sold} dalam {days} hari',
    fr: '{sold} vendus en {days} jours',
  },

  // Purchase orders
  'rp.makePo': { en: 'Create PO', id: 'Buat PO', fr: 'Créer le bon de commande' },
  'rp.poSummary': {
    en: { one: '{count} line · {total}', other: '{count} lines · {total}' },
    id: '{count} baris · {total}',
    fr: { one: '{count} ligne · {total}', other: '{count} lignes · {total}' },
  },
  'rp.poCreated': { en: 'Purchase order created', id: 'Pesanan pembelian dibuat', fr: 'Bon de commande créé' },
  'rp.poTitle': { en: 'Purchase order', id: 'Pesanan pembelian (PO)', fr: 'Bon de commande' },
  'rp.noOrders': {
    en: 'No purchase orders.',
    id: 'Belum ada pesanan pembelian.',
    fr: 'Aucun bon de commande.',
  },
  'rp.orders.open': { en: 'Open', id: 'Terbuka', fr: 'En cours' },
  'rp.orders.closed': { en: 'Closed', id: 'Ditutup', fr: 'Clos' },
  'rp.orders.all': { en: 'All', id: 'Semua', fr: 'Tous' },
  'rp.status.quote': { en: 'Quote', id: 'Penawaran', fr: 'Devis' },
  'rp.status.draft': { en: 'Draft', id: 'Draf', fr: 'Brouillon' },
  'rp.status.ordered': { en: 'Ordered', id: 'Dipesan', fr: 'Commandé' },
  'rp.status.partial': { en: 'Partly received', id: 'Diterima sebagian', fr: 'Reçu en partie' },
  'rp.status.received': { en: 'Received', id: 'Diterima', fr: 'Reçu' },
  'rp.status.closed': { en: 'Closed', id: 'Ditutup', fr: 'Clos' },
  'rp.status.cancelled': { en: 'Cancelled', id: 'Dibatalkan', fr: 'Annulé' },
  'rp.poProgress': {
    en: '{received} of {ordered} received',
    id: '{received} dari {ordered} diterima',
    fr: '{received} reçus sur {ordered}',
  },
  'rp.poLine': {
    en: 'Ordered {ordered} · received {received} · damaged {damaged} · left {remaining} {unit}',
    id: 'Dipesan {ordered} · diterima {received} · rusak {damaged} · sisa {remaining} {unit}',
    fr: 'Commandé {ordered} · reçu {received} · abîmé {damaged} · reste {remaining} {unit}',
  },
  'rp.deliveries': { en: 'Deliveries', id: 'Pengiriman', fr: 'Livraisons' },
  'rp.delivery': { en: 'Delivery of {date}', id: 'Pengiriman {date}', fr: 'Livraison du {date}' },
  'rp.whatsapp': { en: 'Send by WhatsApp', id: 'Kirim lewat WhatsApp', fr: 'Envoyer par WhatsApp' },
  'rp.whatsappTo': { en: 'To {phone}', id: 'Ke {phone}', fr: 'Au {phone}' },
  'rp.whatsappPick': {
    en: 'Choose the contact in WhatsApp',
    id: 'Pilih kontak di WhatsApp',
    fr: 'Choisir le contact dans WhatsApp',
  },
  'rp.print58': { en: 'Print 58 mm', id: 'Cetak 58 mm', fr: 'Imprimer en 58 mm' },
  'rp.print80': { en: 'Print 80 mm', id: 'Cetak 80 mm', fr: 'Imprimer en 80 mm' },
  'rp.receive': { en: 'Receive goods', id: 'Terima barang', fr: 'Réceptionner' },
  'rp.receivedNow': { en: 'Received now', id: 'Diterima sekarang', fr: 'Reçu maintenant' },
  'rp.damaged': { en: 'Damaged', id: 'Rusak', fr: 'Abîmé' },
  'rp.restOf': { en: 'Left {rest} of {ordered}', id: 'Sisa {rest} dari {ordered}', fr: 'Reste {rest} sur {ordered}' },
  'rp.receiveSave': { en: 'Save receipt', id: 'Simpan penerimaan', fr: 'Enregistrer la réception' },
  'rp.received': { en: 'Receipt saved', id: 'Penerimaan disimpan', fr: 'Réception enregistrée' },
  'rp.closePo': { en: 'Close PO', id: 'Tutup PO', fr: 'Clore le bon de commande' },
  'rp.closeHelp': {
    en: 'What is not delivered stays marked as not delivered. This cannot be undone.',
    id: 'Barang yang belum dikirim tetap ditandai belum dikirim. Tindakan ini tidak dapat dibatalkan.',
    fr: 'Ce qui n’est pas livré reste marqué non livré. C’est définitif.',
  },
  'rp.closeReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'rp.closed': { en: 'Purchase order closed', id: 'Pesanan pembelian ditutup', fr: 'Bon de commande clos' },
  'rp.closedBecause': { en: 'Closed', id: 'Ditutup', fr: 'Clos' },

  // Stock that does not sell
  'rp.dormantDays': { en: 'Not sold for', id: 'Tidak terjual selama', fr: 'Sans vente depuis' },
  'rp.daysOption': { en: '{days} days', id: '{days} hari', fr: '{days} jours' },
  'rp.dormantTotal': {
    en: { one: '{count} item · {value} tied up', other: '{count} items · {value} tied up' },
    id: '{count} produk · {value} tertahan',
    fr: { one: '{count} article · {value} immobilisé', other: '{count} articles · {value} immobilisés' },
  },
  'rp.csv': { en: 'Export CSV', id: 'Ekspor CSV', fr: 'Exporter en CSV' },
  'rp.value': { en: 'Value', id: 'Nilai', fr: 'Valeur' },
  'rp.lastSale': { en: 'Last sale', id: 'Penjualan terakhir', fr: 'Dernière vente' },
  'rp.neverSold': { en: 'Never', id: 'Belum pernah', fr: 'Jamais' },
  'rp.bestStore': { en: 'Sells best at', id: 'Paling laku di', fr: 'Se vend le mieux à' },
  'rp.noDormant': { en: 'No dormant stock.', id: 'Tidak ada stok yang tidak laku.', fr: 'Aucun stock dormant.' },

  // Min and max rules
  'rp.min': { en: 'Min', id: 'Min', fr: 'Min' },
  'rp.max': { en: 'Max', id: 'Maks', fr: 'Max' },
  'rp.rulesHelp': {
    en: 'Showing {shown} of {total}. Empty min and max remove the rule.',
    id: 'Menampilkan {shown} dari {total}. Kosongkan min dan maks untuk menghapus aturan.',
    fr: '{shown} affichés sur {total}. Min et max vides retirent la règle.',
  },
  'rp.noTracked': {
    en: 'No tracked item found.',
    id: 'Tidak ada produk dengan stok yang dilacak.',
    fr: 'Aucun article suivi en stock.',
  },
  'rp.rulesSave': { en: 'Save rules', id: 'Simpan aturan', fr: 'Enregistrer les règles' },
  'rp.rulesSaved': {
    en: { one: '{count} rule saved', other: '{count} rules saved' },
    id: '{count} aturan disimpan',
    fr: { one: '{count} règle enregistrée', other: '{count} règles enregistrées' },
  },

  // What the restocking screens refuse
  'rp.err.nothingToSend': {
    en: 'Enter a quantity above zero.',
    id: 'Isi jumlah lebih dari nol.',
    fr: 'Saisissez une quantité supérieure à zéro.',
  },
  'rp.err.aboveSource': {
    en: '{name}: the source only has {max}.',
    id: '{name}: stok di toko asal hanya {max}.',
    fr: '{name} : la source n’en a que {max}.',
  },
  'rp.err.noChange': { en: 'No rule was changed.', id: 'Tidak ada aturan yang diubah.', fr: 'Aucune règle modifiée.' },
  'rp.err.negative': {
    en: 'Quantities cannot be negative.',
    id: 'Jumlah tidak boleh negatif.',
    fr: 'Les quantités ne peuvent pas être négatives.',
  },
  'rp.err.nothingReceived': {
    en: 'Enter what was received.',
    id: 'Isi barang yang diterima.',
    fr: 'Saisissez ce qui a été reçu.',
  },
  'rp.err.reason': {
    en: 'Give a reason (3 characters at least).',
    id: 'Isi alasan (minimal 3 karakter).',
    fr: 'Indiquez un motif (3 caractères au moins).',
  },
  'rp.err.leadTime': {
    en: 'Lead time: a whole number from 0 to 120 days.',
    id: 'Waktu tunggu: bilangan bulat dari 0 sampai 120 hari.',
    fr: 'Délai : un nombre entier de 0 à 120 jours.',
  },

  // Restocking settings
  'rp.settings.shops': { en: 'Restocking', id: 'Restok', fr: 'Réassort' },
  'rp.settings.shopsHelp': {
    en: 'Kind of store, where it takes its stock from and how.',
    id: 'Jenis toko, dari mana stoknya diambil dan caranya.',
    fr: 'Type de boutique, où elle prend son stock et comment.',
  },
  'rp.settings.suppliers': { en: 'Suppliers', id: 'Pemasok', fr: 'Fournisseurs' },
  'rp.settings.suppliersHelp': {
    en: 'Lead time and note for each order.',
    id: 'Waktu tunggu dan catatan untuk tiap pesanan.',
    fr: 'Délai et note de chaque commande.',
  },
  'rp.kind': { en: 'Kind', id: 'Jenis', fr: 'Type' },
  'rp.kind.help': {
    en: 'A warehouse is a stock source, not a place of sale.',
    id: 'Gudang adalah sumber stok, bukan tempat penjualan.',
    fr: 'Un entrepôt fournit du stock, on n’y vend pas.',
  },
  'rp.kind.shop': { en: 'Shop', id: 'Toko', fr: 'Boutique' },
  'rp.kind.warehouse': { en: 'Warehouse', id: 'Gudang', fr: 'Entrepôt' },
  'rp.fromStore': { en: 'from {store}', id: 'dari {store}', fr: 'depuis {store}' },
  'rp.leadTime': { en: 'Lead time {days} days', id: 'Waktu tunggu {days} hari', fr: 'Délai {days} jours' },
  'rp.leadTimeField': { en: 'Lead time (days)', id: 'Waktu tunggu (hari)', fr: 'Délai (jours)' },
  'rp.leadTimeHelp': {
    en: 'Days between the order and the delivery.',
    id: 'Jumlah hari antara pesanan dan pengiriman.',
    fr: 'Jours entre la commande et la livraison.',
  },
  'rp.orderNote': { en: 'Order note', id: 'Catatan pesanan', fr: 'Note de commande' },
  'rp.orderNoteHelp': {
    en: 'Printed and shared with each order (minimum order, delivery days…).',
    id: 'Dicetak dan dibagikan dengan tiap pesanan (minimal pesanan, hari pengiriman…).',
    fr: 'Imprimée et partagée avec chaque commande (minimum de commande, jours de livraison…).',
  },

  // Stock in the other stores, seen from the till
  'rp.elsewhere.title': { en: 'Stock elsewhere', id: 'Stok di toko lain', fr: 'Stock ailleurs' },
  'rp.elsewhere.qty': { en: '{qty} in stock', id: 'Stok {qty}', fr: '{qty} en stock' },
  'rp.elsewhere.none': {
    en: 'No other store has this item.',
    id: 'Tidak ada toko lain yang punya produk ini.',
    fr: 'Aucune autre boutique n’a cet article.',
  },
  'rp.elsewhere.offline': {
    en: 'Offline: stock elsewhere is not available.',
    id: 'Offline: stok di toko lain tidak tersedia.',
    fr: 'Hors ligne : le stock des autres boutiques n’est pas disponible.',
  },
  'rp.ask': { en: 'Request transfer', id: 'Minta transfer', fr: 'Demander un transfert' },
  'rp.asked': { en: 'Transfer requested', id: 'Transfer diminta', fr: 'Transfert demandé' },

  // Selection bar of a list
  'lists.selected': {
    en: { one: '{count} selected', other: '{count} selected' },
    id: '{count} dipilih',
    fr: { one: '{count} sélectionné', other: '{count} sélectionnés' },
  },
  'lists.cancelSelection': { en: 'Cancel selection', id: 'Batalkan pilihan', fr: 'Annuler la sélection' },

  // Barcode and price labels
  'labels.title': {
    en: 'Barcode and price labels',
    id: 'Label barcode dan harga',
    fr: 'Étiquettes code-barres et prix',
  },
  'labels.print': { en: 'Print labels', id: 'Cetak label', fr: 'Imprimer les étiquettes' },
  'labels.printCount': {
    en: { one: 'Print labels ({count} item)', other: 'Print labels ({count} items)' },
    id: 'Cetak label ({count} produk)',
    fr: { one: 'Imprimer les étiquettes ({count} article)', other: 'Imprimer les étiquettes ({count} articles)' },
  },
  'labels.printReceived': {
    en: 'Labels for received items',
    id: 'Label barang yang diterima',
    fr: 'Étiquettes des articles reçus',
  },
  'labels.selectAll': { en: 'Select all', id: 'Pilih semua', fr: 'Tout sélectionner' },
  'labels.selectItem': { en: 'Select for labels', id: 'Pilih untuk label', fr: 'Sélectionner pour les étiquettes' },
  'labels.selectFirst': {
    en: 'Tick the items to label first.',
    id: 'Centang dulu produk yang akan diberi label.',
    fr: 'Cochez d’abord les articles à étiqueter.',
  },
  'labels.noLines': {
    en: 'No item lines to label.',
    id: 'Tidak ada baris produk untuk diberi label.',
    fr: 'Aucune ligne d’article à étiqueter.',
  },
  'labels.preset': { en: 'Format', id: 'Format', fr: 'Format' },
  'labels.preset.thermal58': {
    en: 'Thermal 58 mm (48 × 30 mm)',
    id: 'Termal 58 mm (48 × 30 mm)',
    fr: 'Thermique 58 mm (48 × 30 mm)',
  },
  'labels.preset.thermal80': {
    en: 'Thermal 80 mm (72 × 40 mm)',
    id: 'Termal 80 mm (72 × 40 mm)',
    fr: 'Thermique 80 mm (72 × 40 mm)',
  },
  'labels.preset.a4': {
    en: 'A4 sheet (3 × 8, 70 × 37 mm)',
    id: 'Lembar A4 (3 × 8, 70 × 37 mm)',
    fr: 'Feuille A4 (3 × 8, 70 × 37 mm)',
  },
  'labels.unknownPreset': {
    en: 'Unknown label format.',
    id: 'Format label tidak dikenal.',
    fr: 'Format d’étiquette inconnu.',
  },
  'labels.showSku': { en: 'Show the SKU', id: 'Tampilkan SKU', fr: 'Afficher le SKU' },
  'labels.showStore': { en: 'Show the shop name', id: 'Tampilkan nama toko', fr: 'Afficher le nom de la boutique' },
  'labels.labelStock': {
    en: 'Pre-cut label roll (no feed, no cut)',
    id: 'Rol label siap potong (tanpa umpan dan potong)',
    fr: 'Rouleau prédécoupé (sans avance ni coupe)',
  },
  'labels.code': { en: 'Barcode', id: 'Barcode', fr: 'Code-barres' },
  'labels.noBarcode': { en: 'No barcode', id: 'Tanpa barcode', fr: 'Sans code-barres' },
  'labels.textCode': {
    en: 'Not an EAN-13: printed as text',
    id: 'Bukan EAN-13: dicetak sebagai teks',
    fr: 'Pas un EAN-13 : imprimé en texte',
  },
  'labels.missing': {
    en: {
      one: '{count} line has no barcode: only the name and price will print.',
      other: '{count} lines have no barcode: only the name and price will print.',
    },
    id: '{count} baris tanpa barcode: hanya nama dan harga yang dicetak.',
    fr: {
      one: '{count} ligne sans code-barres : seuls le nom et le prix seront imprimés.',
      other: '{count} lignes sans code-barres : seuls le nom et le prix seront imprimés.',
    },
  },
  'labels.quantity': { en: 'Labels', id: 'Label', fr: 'Étiquettes' },
  'labels.quantityFor': {
    en: 'Number of labels for {name}',
    id: 'Jumlah label untuk {name}',
    fr: 'Nombre d’étiquettes pour {name}',
  },
  'labels.quantityInvalid': {
    en: 'The number of labels is a whole number from 0 to 999.',
    id: 'Jumlah label harus bilangan bulat dari 0 sampai 999.',
    fr: 'Le nombre d’étiquettes est un entier de 0 à 999.',
  },
  'labels.total': {
    en: { one: '{count} label in total', other: '{count} labels in total' },
    id: 'Total {count} label',
    fr: { one: '{count} étiquette au total', other: '{count} étiquettes au total' },
  },
  'labels.preview': { en: 'Preview', id: 'Pratinjau', fr: 'Aperçu' },
  'labels.empty': {
    en: 'Enter at least one label to print.',
    id: 'Isi minimal satu label untuk dicetak.',
    fr: 'Saisissez au moins une étiquette à imprimer.',
  },
  'labels.tooMany': {
    en: 'At most {max} labels per print.',
    id: 'Maksimal {max} label sekali cetak.',
    fr: '{max} étiquettes au plus par impression.',
  },
  'labels.a4Console': {
    en: 'The A4 sheet prints from the Console in a browser. On the till, choose a thermal format.',
    id: 'Lembar A4 dicetak dari Konsol di browser. Di kasir, pilih format termal.',
    fr: 'La feuille A4 s’imprime depuis la Console dans un navigateur. En caisse, choisissez un format thermique.',
  },
  'labels.sent': {
    en: { one: '{count} label sent to the printer.', other: '{count} labels sent to the printer.' },
    id: '{count} label dikirim ke printer.',
    fr: { one: '{count} étiquette envoyée à l’imprimante.', other: '{count} étiquettes envoyées à l’imprimante.' },
  },
  'labels.opened': {
    en: { one: 'Print dialog opened for {count} label.', other: 'Print dialog opened for {count} labels.' },
    id: 'Dialog cetak dibuka untuk {count} label.',
    fr: {
      one: 'Fenêtre d’impression ouverte pour {count} étiquette.',
      other: 'Fenêtre d’impression ouverte pour {count} étiquettes.',
    },
  },

  // Internal barcodes for items that have none
  'labels.generate': {
    en: 'Generate missing barcodes',
    id: 'Buat barcode yang belum ada',
    fr: 'Générer les codes-barres manquants',
  },
  'labels.generateFor': { en: 'Generate their codes', id: 'Buat kodenya', fr: 'Générer leurs codes' },
  'labels.generateTitle': {
    en: 'Generate missing barcodes',
    id: 'Buat barcode yang belum ada',
    fr: 'Générer les codes-barres manquants',
  },
  'labels.generateIntro': {
    en: {
      one: '{count} item or variant without a barcode will get an internal EAN-13 (prefix {prefix}), unique in the catalog. Check, then confirm.',
      other:
        '{count} items or variants without a barcode will get an internal EAN-13 (prefix {prefix}), unique in the catalog. Check, then confirm.',
    },
    id: '{count} produk atau varian tanpa barcode akan mendapat EAN-13 internal (awalan {prefix}), unik di katalog. Periksa, lalu konfirmasi.',
    fr: {
      one: '{count} article ou variante sans code-barres recevra un EAN-13 interne (préfixe {prefix}), unique dans le catalogue. Vérifiez, puis confirmez.',
      other:
        '{count} articles ou variantes sans code-barres recevront un EAN-13 interne (préfixe {prefix}), unique dans le catalogue. Vérifiez, puis confirmez.',
    },
  },
  'labels.more': {
    en: { one: '… and {count} more', other: '… and {count} more' },
    id: '… dan {count} lainnya',
    fr: { one: '… et {count} autre', other: '… et {count} autres' },
  },
  'labels.generateSubmit': {
    en: { one: 'Assign {count} code', other: 'Assign {count} codes' },
    id: 'Pasang {count} kode',
    fr: { one: 'Attribuer {count} code', other: 'Attribuer {count} codes' },
  },
  'labels.generated': {
    en: { one: '{count} barcode assigned.', other: '{count} barcodes assigned.' },
    id: '{count} barcode dipasang.',
    fr: { one: '{count} code-barres attribué.', other: '{count} codes-barres attribués.' },
  },
  'labels.noneMissing': {
    en: 'Every item concerned already has a barcode.',
    id: 'Semua produk terkait sudah punya barcode.',
    fr: 'Tous les articles concernés ont déjà un code-barres.',
  },
} satisfies TextRows
