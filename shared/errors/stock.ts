import type { TextRows } from '../core/texts.ts'

/** Stock, its documents, purchases and labels. */
export const stock = {
  'error.UNIT_PRECISION': {
    en: 'This quantity in this unit does not give a valid stock quantity.',
    id: 'Jumlah dalam satuan ini tidak menghasilkan jumlah stok yang valid.',
    fr: 'Cette quantité dans cette unité ne donne pas une quantité de stock valide.',
  },
  'error.BARCODE_EXISTS': {
    en: 'This item already has a barcode: {detail}',
    id: 'Produk ini sudah punya barcode: {detail}',
    fr: 'Cet article a déjà un code-barres : {detail}',
  },
  'error.BARCODE_RANGE_FULL': {
    en: 'No internal barcode left: {detail}',
    id: 'Barcode internal sudah habis: {detail}',
    fr: 'Plus aucun code-barres interne disponible : {detail}',
  },
  'error.INVALID_BARCODE': {
    en: 'Invalid barcode: {detail}',
    id: 'Barcode tidak valid: {detail}',
    fr: 'Code-barres invalide : {detail}',
  },
  'error.INSUFFICIENT_STOCK': {
    en: 'Not enough stock. Adjust the stock or allow negative stock in Settings.',
    id: 'Stok tidak cukup. Sesuaikan stok atau izinkan stok minus di Pengaturan.',
    fr: 'Stock insuffisant. Ajustez le stock ou autorisez le stock négatif dans les Réglages.',
  },
  'error.STOCK_OTHER_SHOP': {
    en: 'You can only change the stock of your own shops. To give goods to another shop, send a shipment.',
    id: 'Anda hanya dapat mengubah stok toko tempat Anda bertugas. Untuk memberi barang ke toko lain, buat Pengiriman.',
    fr: 'Vous ne pouvez modifier que le stock de vos boutiques. Pour donner des articles à une autre, faites une expédition.',
  },
  'error.STOCK_NOT_TRACKED': {
    en: 'This item does not track stock.',
    id: 'Stok produk ini tidak dipantau.',
    fr: 'Le stock de cet article n’est pas suivi.',
  },
  'error.INVALID_UNIT_COST': {
    en: 'Enter a unit cost of at most 4 decimals.',
    id: 'Isi biaya satuan maks. 4 desimal.',
    fr: 'Saisissez un coût unitaire de 4 décimales au plus.',
  },
  'error.COST_UNCHANGED': {
    en: 'This is already the current average cost. Enter a different unit cost.',
    id: 'HPP rata-rata memang sudah sebesar itu. Isi biaya satuan yang berbeda.',
    fr: 'C’est déjà le coût moyen actuel. Saisissez un autre coût unitaire.',
  },
  'error.INVALID_REORDER_RULE': {
    en: 'Invalid reorder level: min and max are whole numbers ≥ 0, min ≤ max.',
    id: 'Batas restok tidak valid: min dan maks bilangan bulat ≥ 0, min ≤ maks.',
    fr: 'Seuil de réassort invalide : min et max entiers positifs, min ≤ max.',
  },
  'error.REPLENISH_NO_SOURCE': {
    en: 'This shop has no restock source.',
    id: 'Toko ini belum punya sumber restok.',
    fr: 'Cette boutique n’a pas de source de réassort.',
  },
  'error.UNKNOWN_DOCUMENT': { en: 'Document not found.', id: 'Dokumen tidak ditemukan.', fr: 'Document introuvable.' },
  'error.DOCUMENT_FINAL': {
    en: 'This document is final: it can no longer change.',
    id: 'Dokumen ini sudah final: tidak dapat diubah lagi.',
    fr: 'Ce document est définitif : il ne peut plus changer.',
  },
  'error.DOCUMENT_TYPE_LOCKED': {
    en: 'The type of a saved document cannot change. Create a new document.',
    id: 'Jenis dokumen yang sudah disimpan tidak dapat diubah. Buat dokumen baru.',
    fr: 'Le type d’un document enregistré ne peut pas changer. Créez un nouveau document.',
  },
  'error.SHIPMENT_ALREADY_SENT': {
    en: 'This shipment was already sent: receive it or cancel it.',
    id: 'Pengiriman ini sudah dikirim: terima atau batalkan.',
    fr: 'Cet envoi est déjà parti : réceptionnez-le ou annulez-le.',
  },
  'error.SHIPMENT_FROZEN': {
    en: 'The lines and stores of a sent shipment cannot change.',
    id: 'Baris dan toko pengiriman yang sudah dikirim tidak dapat diubah.',
    fr: 'Les lignes et les boutiques d’un envoi parti ne peuvent plus changer.',
  },
  'error.SHIPMENT_STORE_MISMATCH': {
    en: 'The origin store of this shipment cannot change. Create a new shipment.',
    id: 'Toko asal pengiriman ini tidak dapat diubah. Buat pengiriman baru.',
    fr: 'La boutique d’origine de cet envoi ne peut pas changer. Créez un nouvel envoi.',
  },
  'error.UNKNOWN_PURCHASE': {
    en: 'Purchase order not found.',
    id: 'Pesanan pembelian (PO) tidak ditemukan.',
    fr: 'Bon de commande introuvable.',
  },
  'error.UNKNOWN_PURCHASE_LINE': {
    en: 'This item is not on the purchase order.',
    id: 'Produk ini tidak ada di PO.',
    fr: 'Cet article n’est pas sur le bon de commande.',
  },
  'error.PURCHASE_SUPPLIER_REQUIRED': {
    en: 'Choose the supplier.',
    id: 'Pilih pemasok.',
    fr: 'Choisissez le fournisseur.',
  },
  'error.PURCHASE_NOT_ORDERED': {
    en: 'This purchase is not ordered yet.',
    id: 'Pembelian ini belum dipesan.',
    fr: 'Cet achat n’est pas encore commandé.',
  },
  'error.PURCHASE_ALREADY_ORDERED': {
    en: 'This purchase is already ordered: it cannot go back to a quote or a draft.',
    id: 'Pembelian ini sudah dipesan: tidak dapat kembali menjadi penawaran atau draf.',
    fr: 'Cet achat est déjà commandé : il ne peut pas redevenir un devis ou un brouillon.',
  },
  'error.PURCHASE_NOT_RECEIVED': {
    en: 'A purchase changes the stock only once received.',
    id: 'Pembelian baru mengubah stok setelah diterima.',
    fr: 'Un achat ne modifie le stock qu’une fois reçu.',
  },
  'error.PURCHASE_FINAL': {
    en: 'This purchase is already received, closed or cancelled.',
    id: 'Pembelian ini sudah diterima, ditutup atau dibatalkan.',
    fr: 'Cet achat est déjà reçu, clos ou annulé.',
  },
  'error.PURCHASE_LINES_LOCKED': {
    en: 'An ordered purchase keeps its lines, store and supplier. Close it and order again.',
    id: 'Baris, toko dan pemasok pembelian yang sudah dipesan tidak berubah. Tutup lalu pesan lagi.',
    fr: 'Un achat commandé garde ses lignes, sa boutique et son fournisseur. Clôturez-le et commandez à nouveau.',
  },
  'error.PURCHASE_HAS_DELIVERIES': {
    en: 'This purchase has deliveries: close it instead of cancelling.',
    id: 'Pembelian ini sudah ada penerimaannya: tutup, jangan dibatalkan.',
    fr: 'Cet achat a des livraisons : clôturez-le au lieu de l’annuler.',
  },
  'error.PURCHASE_STORE_MISMATCH': {
    en: 'Receive the delivery in the store of its purchase order.',
    id: 'Terima barang di toko PO-nya.',
    fr: 'Réceptionnez la livraison dans la boutique de son bon de commande.',
  },
  'error.PURCHASE_SUPPLIER_MISMATCH': {
    en: 'The delivery must come from the supplier of its purchase order.',
    id: 'Barang harus datang dari pemasok PO-nya.',
    fr: 'La livraison doit venir du fournisseur de son bon de commande.',
  },
  'error.PURCHASE_UNIT_MISMATCH': {
    en: 'Receive this item in the unit it was ordered in.',
    id: 'Terima produk ini dalam satuan saat dipesan.',
    fr: 'Réceptionnez cet article dans l’unité commandée.',
  },
  'error.DELIVERY_RECEIVED': {
    en: 'A colleague has received a delivery of this order meanwhile. Book this one too only if another van came.',
    id: 'Rekan Anda sudah mencatat penerimaan untuk PO ini. Catat yang ini juga hanya kalau memang ada kiriman lain.',
    fr: 'Un collègue a déjà réceptionné une livraison de cette commande. N’enregistrez celle-ci que si un autre camion est venu.',
  },
  'error.RECEIPT_EXCEEDS_ORDER': {
    en: 'More than 150 % of the ordered quantity: check the delivery.',
    id: 'Lebih dari 150 % jumlah yang dipesan: periksa barang yang datang.',
    fr: 'Plus de 150 % de la quantité commandée : vérifiez la livraison.',
  },
  'error.LANDED_COST_NO_BASIS': {
    en: 'Freight is spread by value: price at least one line, or spread by quantity.',
    id: 'Ongkos kirim dibagi menurut nilai: isi harga minimal satu baris, atau bagi menurut jumlah.',
    fr: 'Les frais de port sont répartis selon la valeur : donnez un prix à au moins une ligne, ou répartissez selon la quantité.',
  },
  'error.UNKNOWN_RECEIPT': {
    en: 'Received delivery not found.',
    id: 'Penerimaan barang tidak ditemukan.',
    fr: 'Réception introuvable.',
  },
  'error.RECEIPT_ALREADY_INVOICED': {
    en: 'This delivery is already on another invoice.',
    id: 'Penerimaan ini sudah ada di faktur lain.',
    fr: 'Cette livraison figure déjà sur une autre facture.',
  },
  'error.UNKNOWN_INVOICE': {
    en: 'Supplier invoice not found.',
    id: 'Faktur pemasok tidak ditemukan.',
    fr: 'Facture fournisseur introuvable.',
  },
  'error.INVOICE_DUPLICATE': {
    en: 'This invoice number is already recorded for this supplier.',
    id: 'Nomor faktur ini sudah tercatat untuk pemasok ini.',
    fr: 'Ce numéro de facture est déjà enregistré pour ce fournisseur.',
  },
  'error.INVOICE_LOCKED': {
    en: 'An approved invoice can no longer change: cancel it while nothing is paid.',
    id: 'Faktur yang disetujui tidak dapat diubah lagi: batalkan selama belum dibayar.',
    fr: 'Une facture approuvée ne peut plus changer : annulez-la tant que rien n’est payé.',
  },
  'error.INVOICE_HAS_PAYMENTS': {
    en: 'This invoice has payments: it cannot be cancelled.',
    id: 'Faktur ini sudah ada pembayarannya: tidak dapat dibatalkan.',
    fr: 'Cette facture a des paiements : elle ne peut pas être annulée.',
  },
  'error.INVOICE_NOT_APPROVED': {
    en: 'Approve this invoice before paying it.',
    id: 'Setujui faktur ini sebelum dibayar.',
    fr: 'Approuvez cette facture avant de la payer.',
  },
  'error.PAYABLE_SUPPLIER_MISMATCH': {
    en: 'This document belongs to another supplier.',
    id: 'Dokumen ini milik pemasok lain.',
    fr: 'Ce document appartient à un autre fournisseur.',
  },
  'error.PAYMENT_EXCEEDS_PAYABLE': {
    en: 'The payment exceeds what is left to pay on the invoice.',
    id: 'Pembayaran melebihi sisa tagihan faktur.',
    fr: 'Le paiement dépasse ce qui reste à payer sur la facture.',
  },
  'error.PRODUCTION_CYCLE': {
    en: 'An item cannot be used to produce itself.',
    id: 'Produk tidak dapat dipakai untuk memproduksi dirinya sendiri.',
    fr: 'Un article ne peut pas servir à se produire lui-même.',
  },
  'error.SERIALS_REQUIRED': {
    en: 'This item is tracked by serial number: list one per unit.',
    id: 'Produk ini dicatat per nomor seri: isi satu per unit.',
    fr: 'Cet article est suivi par numéro de série : indiquez-en un par unité.',
  },
  'error.SERIAL_COUNT_MISMATCH': {
    en: 'List exactly one serial number per unit.',
    id: 'Isi tepat satu nomor seri per unit.',
    fr: 'Indiquez exactement un numéro de série par unité.',
  },
  'error.SERIAL_DUPLICATE': {
    en: 'This serial number is already recorded.',
    id: 'Nomor seri ini sudah tercatat.',
    fr: 'Ce numéro de série est déjà enregistré.',
  },
  'error.SERIAL_EXCEEDS_LINE': {
    en: 'More serial numbers than units on the receipt.',
    id: 'Nomor seri lebih banyak daripada unit di struk.',
    fr: 'Plus de numéros de série que d’unités sur le reçu.',
  },
  'error.SERIAL_NOT_AVAILABLE': {
    en: 'This serial number is not in stock in this store.',
    id: 'Nomor seri ini tidak ada di stok toko ini.',
    fr: 'Ce numéro de série n’est pas en stock dans cette boutique.',
  },
  'error.SERIAL_NOT_ON_RECEIPT': {
    en: 'This receipt has no line of this item.',
    id: 'Struk ini tidak punya baris produk ini.',
    fr: 'Ce reçu n’a aucune ligne de cet article.',
  },
  'error.SERIAL_NOT_SOLD_HERE': {
    en: 'This serial number was not sold on the refunded receipt.',
    id: 'Nomor seri ini tidak terjual di struk yang di-refund.',
    fr: 'Ce numéro de série n’a pas été vendu sur le reçu remboursé.',
  },
  'error.SAME_STORE': {
    en: 'A transfer needs two different stores.',
    id: 'Transfer butuh dua toko yang berbeda.',
    fr: 'Un transfert demande deux boutiques différentes.',
  },
  'error.insufficientStockDetail': {
    en: 'Not enough stock for “{item}”: {stock} in stock, {needed} requested. Adjust the stock or allow negative stock in Settings.',
    id: 'Stok “{item}” tidak cukup: tersedia {stock}, diminta {needed}. Sesuaikan stok atau izinkan stok minus di Pengaturan.',
    fr: 'Stock insuffisant pour « {item} » : {stock} en stock, {needed} demandés. Ajustez le stock ou autorisez le stock négatif dans les Réglages.',
  },
  'error.INVALID_STOCK': {
    en: 'Invalid stock: {detail}',
    id: 'Stok tidak valid: {detail}',
    fr: 'Stock invalide : {detail}',
  },
  'error.REPLENISH_SAME_STORE': {
    en: 'A shop cannot restock from itself.',
    id: 'Toko tidak dapat restok dari dirinya sendiri.',
    fr: 'Une boutique ne peut pas se réassortir chez elle-même.',
  },
  'error.PRODUCTION_INPUT_IS_RECIPE': {
    en: 'An item used here is a recipe: list its ingredients instead.',
    id: 'Salah satu bahan di sini adalah resep: cantumkan bahan-bahannya.',
    fr: 'Un article utilisé ici est une recette : indiquez plutôt ses ingrédients.',
  },
  'error.PRODUCTION_OUTPUT_IS_RECIPE': {
    en: 'A recipe cannot be produced: choose an item with its own stock.',
    id: 'Resep tidak dapat diproduksi: pilih produk yang punya stok sendiri.',
    fr: 'Une recette ne se produit pas : choisissez un article qui a son propre stock.',
  },
} satisfies TextRows
