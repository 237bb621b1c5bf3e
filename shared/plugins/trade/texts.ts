import type { TextRows } from '../../core/texts.ts'

/** Texts of a shop that trades goods and services on notas; "nota" stays in every language. */
export const texts = {
  'plugin.trade.name': { en: 'Trade & services', id: 'Perdagangan & jasa', fr: 'Commerce & services' },
  'plugin.trade.description': {
    en: 'Simple screens for a shop that sells goods or services on notas, often on credit: collect payments, follow stock and margin.',
    id: 'Layar sederhana untuk toko yang menjual barang atau jasa dengan nota, sering kali tempo: terima pembayaran, pantau stok dan margin.',
    fr: 'Écrans simples pour une boutique qui vend des biens ou des services sur nota, souvent à crédit : encaisser les paiements, suivre le stock et la marge.',
  },
  'plugin.trade.setting.inventoryReady': {
    en: 'Opening inventory verified',
    id: 'Stok awal telah diverifikasi',
    fr: 'Stock initial vérifié',
  },
  'plugin.trade.setting.costsReady': {
    en: 'Purchase costs verified',
    id: 'Biaya pembelian telah diverifikasi',
    fr: 'Coûts d’achat vérifiés',
  },
  'plugin.trade.nav.team': { en: 'Team', id: 'Tim', fr: 'Équipe' },
  'plugin.trade.nav.customers': { en: 'Customers', id: 'Pelanggan', fr: 'Clients' },

  // Home of the seller
  'plugin.trade.home': { en: 'Operations', id: 'Transaksi', fr: 'Opérations' },
  'plugin.trade.back': { en: 'Home', id: 'Beranda', fr: 'Accueil' },
  'plugin.trade.needsShift': {
    en: 'Open your shift to record a transaction.',
    id: 'Buka kasir untuk mencatat transaksi.',
    fr: 'Ouvrez votre session pour enregistrer une transaction.',
  },
  'plugin.trade.sale': { en: 'New nota', id: 'Nota baru', fr: 'Nouvelle nota' },
  'plugin.trade.saleHint': {
    en: 'Items, quantities, customer and payment',
    id: 'Barang, jumlah, pelanggan dan pembayaran',
    fr: 'Articles, quantités, client et paiement',
  },
  'plugin.trade.collect': { en: 'Collect a payment', id: 'Terima pembayaran', fr: 'Encaisser un paiement' },
  'plugin.trade.collectHint': {
    en: 'Full or partial payment of notas',
    id: 'Pembayaran nota penuh atau sebagian',
    fr: 'Paiement total ou partiel de notas',
  },
  'plugin.trade.expense': { en: 'Expense', id: 'Pengeluaran', fr: 'Dépense' },
  'plugin.trade.expenseHint': {
    en: 'Transport, purchase or another cash out',
    id: 'Transportasi, pembelian atau kas keluar lain',
    fr: 'Transport, achat ou autre sortie d’espèces',
  },
  'plugin.trade.today': { en: 'My transactions', id: 'Transaksi saya', fr: 'Mes transactions' },
  'plugin.trade.stock': { en: 'Stock', id: 'Stok', fr: 'Stock' },
  'plugin.trade.unknown': { en: 'Count needed', id: 'Perlu dihitung', fr: 'À compter' },

  // Overview of the owner
  'plugin.trade.period': { en: 'Period', id: 'Periode', fr: 'Période' },
  'plugin.trade.range.1': { en: 'Today', id: 'Hari ini', fr: 'Aujourd’hui' },
  'plugin.trade.range.7': { en: '7 days', id: '7 hari', fr: '7 jours' },
  'plugin.trade.range.30': { en: '30 days', id: '30 hari', fr: '30 jours' },
  'plugin.trade.range.month': { en: 'This month', id: 'Bulan ini', fr: 'Ce mois-ci' },
  'plugin.trade.range.custom': { en: 'Dates', id: 'Tanggal', fr: 'Dates' },
  'plugin.trade.sold': { en: 'Sales', id: 'Penjualan', fr: 'Ventes' },
  'plugin.trade.notaCount': { en: 'Notas: {count}', id: 'Nota: {count}', fr: 'Notas : {count}' },
  'plugin.trade.received': { en: 'Collected', id: 'Diterima', fr: 'Encaissé' },
  'plugin.trade.receivedFoot': {
    en: 'Cash {cash} · Transfer {bank}',
    id: 'Tunai {cash} · Transfer {bank}',
    fr: 'Espèces {cash} · Virement {bank}',
  },
  'plugin.trade.due': { en: 'Customers owe', id: 'Piutang pelanggan', fr: 'Dû par les clients' },
  'plugin.trade.dueFoot': {
    en: 'Customers with a balance: {count}',
    id: 'Pelanggan berutang: {count}',
    fr: 'Clients avec un solde : {count}',
  },
  'plugin.trade.expenses': { en: 'Expenses', id: 'Pengeluaran', fr: 'Dépenses' },
  'plugin.trade.expensesFoot': {
    en: 'Cash out during the period',
    id: 'Kas keluar selama periode',
    fr: 'Sorties d’espèces sur la période',
  },
  'plugin.trade.margin': { en: 'Product margin', id: 'Margin produk', fr: 'Marge sur produits' },
  'plugin.trade.marginFoot': {
    en: 'Sales excl. tax minus purchase cost',
    id: 'Penjualan sebelum pajak dikurangi biaya pembelian',
    fr: 'Ventes HT moins coût d’achat',
  },
  'plugin.trade.chartWeek': {
    en: 'Sales, last 7 days',
    id: 'Penjualan, 7 hari terakhir',
    fr: 'Ventes, 7 derniers jours',
  },
  'plugin.trade.chartPeriod': { en: 'Sales per day', id: 'Penjualan per hari', fr: 'Ventes par jour' },
  'plugin.trade.topProducts': { en: 'Best-selling products', id: 'Produk terlaris', fr: 'Produits les plus vendus' },
  'plugin.trade.allProducts': { en: 'All products', id: 'Semua produk', fr: 'Tous les produits' },
  'plugin.trade.topBuyers': { en: 'Sales by customer', id: 'Penjualan per pelanggan', fr: 'Ventes par client' },
  'plugin.trade.allBuyers': { en: 'All customers', id: 'Semua pelanggan', fr: 'Tous les clients' },
  'plugin.trade.walkIn': { en: 'Walk-in customer', id: 'Pelanggan umum', fr: 'Client de passage' },
  'plugin.trade.owes': { en: 'owes {amount}', id: 'utang {amount}', fr: 'doit {amount}' },
  'plugin.trade.latest': { en: 'Latest notas', id: 'Nota terbaru', fr: 'Dernières notas' },
  'plugin.trade.allNotas': { en: 'All notas', id: 'Semua nota', fr: 'Toutes les notas' },
  'plugin.trade.split': { en: 'Split', id: 'Gabungan', fr: 'Plusieurs modes' },
  'plugin.trade.customers': {
    en: 'Customers to collect',
    id: 'Pelanggan yang perlu ditagih',
    fr: 'Clients à encaisser',
  },
  'plugin.trade.allDue': { en: 'Everything owed', id: 'Semua piutang', fr: 'Toutes les créances' },
  'plugin.trade.missing': {
    en: 'Transfers without proof: {count}',
    id: 'Transfer tanpa bukti: {count}',
    fr: 'Virements sans preuve : {count}',
  },
  'plugin.trade.empty': { en: 'No outstanding balance.', id: 'Tidak ada piutang.', fr: 'Aucun solde dû.' },
  'plugin.trade.receiveStock': { en: 'Receiving / count', id: 'Penerimaan / hitung stok', fr: 'Réception / comptage' },

  // Collecting what a customer owes
  'plugin.trade.amount': { en: 'Amount received', id: 'Uang diterima', fr: 'Montant reçu' },
  'plugin.trade.notes': { en: 'Note / reference', id: 'Catatan / referensi', fr: 'Note / référence' },
  'plugin.trade.proof': { en: 'Photo / screenshot', id: 'Foto / tangkapan layar', fr: 'Photo / capture d’écran' },
  'plugin.trade.proofLater': {
    en: 'Without a photo, the transfer stays flagged as missing proof.',
    id: 'Tanpa foto, transfer tetap ditandai tanpa bukti.',
    fr: 'Sans photo, le virement reste signalé sans preuve.',
  },
  'plugin.trade.invoices': { en: 'Notas to settle', id: 'Nota yang dilunasi', fr: 'Notas à régler' },
  'plugin.trade.allocation': {
    en: 'Oldest notas are settled first; you may select specific notas.',
    id: 'Nota terlama dilunasi dulu; Anda dapat memilih nota tertentu.',
    fr: 'Les notas les plus anciennes sont réglées d’abord ; vous pouvez en choisir certaines.',
  },
  'plugin.trade.pay': { en: 'Record payment', id: 'Catat pembayaran', fr: 'Enregistrer le paiement' },
  'plugin.trade.paid': { en: 'Payment recorded', id: 'Pembayaran dicatat', fr: 'Paiement enregistré' },

  // Opening stock and purchase costs
  'plugin.trade.count': { en: 'Enter opening stock', id: 'Isi stok awal', fr: 'Saisir le stock initial' },
  'plugin.trade.countNeeded': {
    en: 'Opening stock needs a count. Available quantities are unverified until the count is saved.',
    id: 'Stok awal perlu dihitung. Jumlah tersedia belum terverifikasi sampai stok awal disimpan.',
    fr: 'Le stock initial doit être compté. Les quantités disponibles ne sont pas vérifiées tant que le comptage n’est pas enregistré.',
  },
  'plugin.trade.countHelp': {
    en: 'Each item starts from the stock that is known. Change what the shelf says otherwise.',
    id: 'Tiap barang dimulai dari stok yang sudah tercatat. Ubah yang berbeda dengan isi rak.',
    fr: 'Chaque article part du stock connu. Changez ce qui diffère du rayon.',
  },
  'plugin.trade.countConfirm': { en: 'Confirm the count', id: 'Konfirmasi hitungan', fr: 'Confirmer le comptage' },
  'plugin.trade.quantityInvalid': {
    en: 'Enter a valid quantity for every item.',
    id: 'Isi jumlah yang valid untuk tiap barang.',
    fr: 'Saisissez une quantité valide pour chaque article.',
  },
  'plugin.trade.costs': { en: 'Enter purchase costs', id: 'Isi biaya pembelian', fr: 'Saisir les coûts d’achat' },
  'plugin.trade.costNeeded': {
    en: 'Enter purchase costs before relying on margin figures.',
    id: 'Isi biaya pembelian untuk menghitung margin yang akurat.',
    fr: 'Saisissez les coûts d’achat avant de vous fier aux marges.',
  },
  'plugin.trade.costsHelp': {
    en: 'Purchase cost per stock unit. Unknown costs should be checked, not replaced with zero.',
    id: 'Biaya pembelian per satuan stok. Biaya yang belum diketahui perlu dicek, bukan diisi nol.',
    fr: 'Coût d’achat par unité de stock. Un coût inconnu se vérifie, il ne se remplace pas par zéro.',
  },
  'plugin.trade.costsConfirm': { en: 'Confirm costs', id: 'Konfirmasi biaya', fr: 'Confirmer les coûts' },

  // Reports and their files
  'plugin.trade.report.products': { en: 'By product', id: 'Per produk', fr: 'Par produit' },
  'plugin.trade.report.productsFile': { en: 'sales-by-product', id: 'penjualan-per-produk', fr: 'ventes-par-produit' },
  'plugin.trade.report.buyers': { en: 'By customer', id: 'Per pelanggan', fr: 'Par client' },
  'plugin.trade.report.buyersFile': { en: 'sales-by-customer', id: 'penjualan-per-pelanggan', fr: 'ventes-par-client' },
  'plugin.trade.report.product': { en: 'Product', id: 'Produk', fr: 'Produit' },
  'plugin.trade.report.quantity': { en: 'Quantity', id: 'Jumlah', fr: 'Quantité' },
  'plugin.trade.report.unit': { en: 'Unit', id: 'Satuan', fr: 'Unité' },
  'plugin.trade.report.notas': { en: 'Notas', id: 'Nota', fr: 'Notas' },
  'plugin.trade.report.amount': { en: 'Amount', id: 'Jumlah uang', fr: 'Montant' },
  'plugin.trade.report.customer': { en: 'Customer', id: 'Pelanggan', fr: 'Client' },
  'plugin.trade.report.stillDue': { en: 'Still owed', id: 'Sisa utang', fr: 'Reste dû' },
} satisfies TextRows
