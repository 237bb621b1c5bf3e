import type { TextRows } from '../core/texts.ts'

/** Sales, discounts, payments of a sale, refunds and tips. */
export const sale = {
  'error.STORE_INACTIVE': {
    en: 'This store is deactivated.',
    id: 'Toko ini nonaktif.',
    fr: 'Cette boutique est désactivée.',
  },
  'error.ITEM_INACTIVE': {
    en: 'This item is deactivated. If the guests had it, switch it on again, else remove it from the ticket.',
    id: 'Produk ini nonaktif. Jika tamu sudah menerimanya, aktifkan lagi; jika belum, hapus dari pesanan.',
    fr: 'Cet article est désactivé. Si les clients l’ont eu, réactivez-le, sinon retirez-le du ticket.',
  },
  'error.ITEM_NOT_IN_STORE': {
    en: 'This item is not sold in this store.',
    id: 'Produk ini tidak dijual di toko ini.',
    fr: 'Cet article n’est pas vendu dans cette boutique.',
  },
  'error.UNKNOWN_VARIANT': {
    en: 'Variant not found. Choose a variant of this item.',
    id: 'Varian tidak ditemukan. Pilih varian dari produk ini.',
    fr: 'Variante introuvable. Choisissez une variante de cet article.',
  },
  'error.VARIANT_REQUIRED': {
    en: 'Choose a variant: this item tracks stock per variant.',
    id: 'Pilih varian: stok produk ini dicatat per varian.',
    fr: 'Choisissez une variante : le stock de cet article est suivi par variante.',
  },
  'error.VARIANT_INACTIVE': {
    en: 'This variant is deactivated. Choose another one.',
    id: 'Varian ini nonaktif. Pilih varian lain.',
    fr: 'Cette variante est désactivée. Choisissez-en une autre.',
  },
  'error.PRICE_LOCKED': {
    en: 'This item has a fixed price: it cannot be entered at sale.',
    id: 'Harga produk ini tetap: tidak dapat diisi saat penjualan.',
    fr: 'Cet article a un prix fixe : il ne se saisit pas à la vente.',
  },
  'error.PRICED_AT_OUT_OF_RANGE': {
    en: 'The payment screen stayed open too long: reopen it to refresh the prices.',
    id: 'Layar pembayaran terbuka terlalu lama: buka lagi untuk memperbarui harga.',
    fr: 'L’écran de paiement est resté ouvert trop longtemps : rouvrez-le pour actualiser les prix.',
  },
  'error.UNKNOWN_DISCOUNT': {
    en: 'Unknown or deactivated discount.',
    id: 'Diskon tidak dikenal atau nonaktif.',
    fr: 'Remise inconnue ou désactivée.',
  },
  'error.INVALID_DISCOUNT': {
    en: 'Invalid discount: {detail}',
    id: 'Diskon tidak valid: {detail}',
    fr: 'Remise invalide : {detail}',
  },
  'error.DISCOUNT_EXCEEDS_AMOUNT': {
    en: 'The discount is larger than the amount it applies to.',
    id: 'Diskon melebihi nominal yang didiskon.',
    fr: 'La remise dépasse le montant auquel elle s’applique.',
  },
  'error.TAX_MIX_UNSUPPORTED': {
    en: 'This store’s prices include service and taxes: an item tax or a fee cannot be added on top.',
    id: 'Harga toko ini sudah termasuk layanan dan pajak: pajak produk atau biaya lain tidak dapat ditambahkan.',
    fr: 'Les prix de cette boutique incluent service et taxes : une taxe d’article ou des frais ne peuvent pas s’y ajouter.',
  },
  'error.ORDER_TYPE_CUSTOMER_MISMATCH': {
    en: 'A platform order belongs to the platform’s customer.',
    id: 'Pesanan platform harus atas nama pelanggan platform itu.',
    fr: 'Une commande de plateforme appartient au client de la plateforme.',
  },
  'error.ORDER_TYPE_PAID': {
    en: 'Money was already taken on this ticket: its order type cannot change.',
    id: 'Pesanan ini sudah dibayar sebagian: jenis pesanannya tidak dapat diubah.',
    fr: 'De l’argent a déjà été encaissé sur ce ticket : son type de commande ne peut plus changer.',
  },
  'error.ITEM_HIDDEN_FOR_ORDER_TYPE': {
    en: 'This item is not sold for this order type.',
    id: 'Produk ini tidak dijual untuk jenis pesanan ini.',
    fr: 'Cet article n’est pas vendu pour ce type de commande.',
  },
  'error.SALE_EXISTS': {
    en: 'This sale is already recorded.',
    id: 'Penjualan ini sudah tercatat.',
    fr: 'Cette vente est déjà enregistrée.',
  },
  'error.UNKNOWN_SALE': { en: 'Receipt not found.', id: 'Struk tidak ditemukan.', fr: 'Reçu introuvable.' },
  'error.SALE_VOIDED': {
    en: 'This sale was voided.',
    id: 'Penjualan ini sudah dibatalkan.',
    fr: 'Cette vente a été annulée.',
  },
  'error.INVALID_LINE': {
    en: 'A plugin cannot change the item of a line.',
    id: 'Plugin tidak dapat mengganti produk suatu baris.',
    fr: 'Un plugin ne peut pas changer l’article d’une ligne.',
  },
  'error.INVALID_RECEIPT_NUMBER': {
    en: 'Invalid receipt number (PREFIX-n expected).',
    id: 'Nomor struk tidak valid (format PREFIKS-n).',
    fr: 'Numéro de reçu invalide (PRÉFIXE-n attendu).',
  },
  'error.RECEIPT_NUMBER_TAKEN': {
    en: 'This receipt number is already used by another sale: the sale was not renumbered, check the shop’s tills.',
    id: 'Nomor struk ini sudah dipakai penjualan lain: penjualan ini tidak diberi nomor baru, periksa perangkat kasir di toko.',
    fr: 'Ce numéro de reçu sert déjà à une autre vente : la vente n’a pas été renumérotée, vérifiez les caisses de la boutique.',
  },
  'error.NOT_REFUNDABLE': {
    en: 'This receipt is a refund: it cannot be refunded.',
    id: 'Struk ini adalah refund: tidak dapat di-refund lagi.',
    fr: 'Ce reçu est un remboursement : il ne peut pas être remboursé.',
  },
  'error.UNKNOWN_LINE': {
    en: 'This line is not on the original receipt.',
    id: 'Baris ini tidak ada di struk asli.',
    fr: 'Cette ligne ne figure pas sur le reçu d’origine.',
  },
  'error.DUPLICATE_LINE': {
    en: 'The same line appears twice.',
    id: 'Baris yang sama muncul dua kali.',
    fr: 'La même ligne apparaît deux fois.',
  },
  'error.AMBIGUOUS_LINE': {
    en: 'This item is on several lines of the receipt: choose the line to refund.',
    id: 'Produk ini ada di beberapa baris struk: pilih baris yang di-refund.',
    fr: 'Cet article figure sur plusieurs lignes du reçu : choisissez la ligne à rembourser.',
  },
  'error.INVALID_REFUND_LINE': {
    en: 'Invalid refund line: choose an item from the receipt.',
    id: 'Baris refund tidak valid: pilih produk dari struk.',
    fr: 'Ligne de remboursement invalide : choisissez un article du reçu.',
  },
  'error.REFUND_EXCEEDS_SOLD': {
    en: 'The refunded quantity exceeds the quantity sold.',
    id: 'Jumlah yang di-refund melebihi jumlah yang terjual.',
    fr: 'La quantité remboursée dépasse la quantité vendue.',
  },
  'error.REFUND_PAYMENT_MISMATCH': {
    en: 'Refund payments must match its total exactly.',
    id: 'Pembayaran refund harus sama persis dengan totalnya.',
    fr: 'Les paiements du remboursement doivent égaler exactement son total.',
  },
  'error.REFUND_METHOD_NOT_REFUNDABLE': {
    en: 'QRIS cannot be used to pay money back. Choose cash or another method.',
    id: 'QRIS tidak dapat dipakai untuk mengembalikan uang. Pilih tunai atau metode lain.',
    fr: 'QRIS ne permet pas de rendre l’argent. Choisissez les espèces ou un autre mode.',
  },
  'error.VOID_NOT_ALLOWED': {
    en: 'This sale can no longer be voided: make a refund instead.',
    id: 'Penjualan ini tidak dapat dibatalkan lagi: buat refund saja.',
    fr: 'Cette vente ne peut plus être annulée : faites un remboursement.',
  },
  'error.VOID_NOT_FULL': {
    en: 'A void cancels the whole sale, every line in full.',
    id: 'Pembatalan berlaku untuk seluruh penjualan, semua baris penuh.',
    fr: 'Une annulation porte sur toute la vente, chaque ligne en entier.',
  },
  'error.VOID_SHIFT_CLOSED': {
    en: 'This sale’s shift is closed: only a refund is still possible.',
    id: 'Shift penjualan ini sudah ditutup: hanya refund yang masih bisa.',
    fr: 'La session de cette vente est clôturée : seul un remboursement reste possible.',
  },
  'error.CORRECTION_EXISTS': {
    en: 'This payment correction is already recorded.',
    id: 'Koreksi pembayaran ini sudah tercatat.',
    fr: 'Cette correction de paiement est déjà enregistrée.',
  },
  'error.REPAY_NOT_ALLOWED': {
    en: 'This receipt’s method cannot change (refunded, archived or paid in shares): refund it.',
    id: 'Metode pembayaran struk ini tidak dapat diubah (sudah di-refund, diarsipkan atau dibayar per bagian): buat refund.',
    fr: 'Le mode de ce reçu ne peut pas changer (remboursé, archivé ou payé en parts) : remboursez-le.',
  },
  'error.REPAY_SHIFT_CLOSED': {
    en: 'The shift of this receipt is closed: refund it.',
    id: 'Shift struk ini sudah ditutup: buat refund.',
    fr: 'La session de ce reçu est clôturée : remboursez-le.',
  },
  'error.REPAY_TOTAL_MISMATCH': {
    en: 'The new payments must cover the receipt total exactly.',
    id: 'Pembayaran baru harus sama persis dengan total struk.',
    fr: 'Les nouveaux paiements doivent couvrir exactement le total du reçu.',
  },
  'error.REPAY_UNCHANGED': {
    en: 'These are already the receipt’s payments.',
    id: 'Pembayaran struk ini memang sudah seperti itu.',
    fr: 'Ce sont déjà les paiements de ce reçu.',
  },
  'error.UNKNOWN_PAYMENT_METHOD': {
    en: 'Unknown payment method.',
    id: 'Metode pembayaran tidak dikenal.',
    fr: 'Mode de paiement inconnu.',
  },
  'error.PAYMENT_METHOD_INACTIVE': {
    en: 'This payment method is deactivated.',
    id: 'Metode pembayaran ini nonaktif.',
    fr: 'Ce mode de paiement est désactivé.',
  },
  'error.INVALID_PAYMENT': {
    en: 'This field does not belong to this payment method.',
    id: 'Isian ini bukan untuk metode pembayaran ini.',
    fr: 'Ce champ ne correspond pas à ce mode de paiement.',
  },
  'error.INSUFFICIENT_PAYMENT': {
    en: 'The amount received does not cover the total.',
    id: 'Uang yang diterima tidak mencukupi total.',
    fr: 'Le montant reçu ne couvre pas le total.',
  },
  'error.OVERPAYMENT': {
    en: 'This payment is extra: the total is already paid.',
    id: 'Pembayaran ini berlebih: total sudah lunas.',
    fr: 'Ce paiement est en trop : le total est déjà payé.',
  },
  'error.INSUFFICIENT_POINTS': {
    en: 'This customer does not have enough points.',
    id: 'Poin pelanggan ini tidak cukup.',
    fr: 'Ce client n’a pas assez de points.',
  },
  'error.INVALID_POINTS': {
    en: 'Invalid points: enter a whole number whose value the discount covers.',
    id: 'Poin tidak valid: isi bilangan bulat yang nilainya tertutup oleh diskon.',
    fr: 'Points invalides : saisissez un nombre entier dont la remise couvre la valeur.',
  },
  'error.PSP_TIP_UNSUPPORTED': {
    en: 'A tip cannot be added to a QRIS payment yet.',
    id: 'Tip belum dapat ditambahkan ke pembayaran QRIS.',
    fr: 'Un pourboire ne peut pas encore s’ajouter à un paiement QRIS.',
  },
  'error.TIP_INVALID': {
    en: 'Invalid tip (tips on in this shop, paid in money, a cash tip comes out of the cash handed over).',
    id: 'Tip tidak valid (tip aktif di toko ini, dibayar dengan uang, tip tunai diambil dari uang yang diserahkan).',
    fr: 'Pourboire invalide (pourboires actifs dans cette boutique, payé en argent, un pourboire en espèces sort du montant remis).',
  },
  'error.TIP_EXISTS': {
    en: 'This tip is already recorded.',
    id: 'Tip ini sudah tercatat.',
    fr: 'Ce pourboire est déjà enregistré.',
  },
  'error.TIP_ON_ACCOUNT': {
    en: 'A tip cannot be charged to an account.',
    id: 'Tip tidak dapat dibebankan ke akun.',
    fr: 'Un pourboire ne peut pas être porté sur un compte.',
  },
  'error.TIP_TOO_HIGH': {
    en: 'The tip is above the receipt total.',
    id: 'Tip melebihi total struk.',
    fr: 'Le pourboire dépasse le total du reçu.',
  },
  'error.TIP_STAFF_UNKNOWN': {
    en: 'The staff member getting the tip is unknown or inactive.',
    id: 'Karyawan penerima tip tidak dikenal atau nonaktif.',
    fr: 'Le membre de l’équipe qui reçoit le pourboire est inconnu ou inactif.',
  },
  'error.TIP_SPLIT_MISMATCH': {
    en: 'The tip shares do not add up to the tip.',
    id: 'Jumlah bagian tip tidak sama dengan tip.',
    fr: 'Les parts du pourboire ne font pas son total.',
  },
  'error.TIP_SALE_VOIDED': {
    en: 'This sale was voided or its tip given back.',
    id: 'Penjualan ini sudah dibatalkan atau tipnya dikembalikan.',
    fr: 'Cette vente a été annulée ou son pourboire rendu.',
  },
  'error.TIP_WINDOW_CLOSED': {
    en: 'The session of this sale is closed: a manager adds the tip.',
    id: 'Shift penjualan ini sudah ditutup: manajer yang menambahkan tip.',
    fr: 'La session de cette vente est clôturée : un responsable ajoute le pourboire.',
  },
  'error.TICKET_TOTAL_BELOW_PAID': {
    en: 'The total would be below what was already paid on this ticket: give a share back first.',
    id: 'Total akan lebih kecil dari yang sudah dibayar untuk pesanan ini: kembalikan dulu sebagian uangnya.',
    fr: 'Le total passerait sous ce qui est déjà payé sur ce ticket : rendez d’abord une part.',
  },
  'error.SHIFT_REQUIRED': {
    en: 'You have no open shift. Open one before selling.',
    id: 'Anda belum membuka shift. Buka shift sebelum berjualan.',
    fr: 'Vous n’avez aucune session de caisse ouverte. Ouvrez-en une avant de vendre.',
  },
  'error.SHIFT_AMBIGUOUS': {
    en: 'Several shifts are open at this store. Choose the shift.',
    id: 'Beberapa shift terbuka di toko ini. Pilih shiftnya.',
    fr: 'Plusieurs sessions sont ouvertes dans cette boutique. Choisissez la session.',
  },
  'error.SHIFT_STORE_MISMATCH': {
    en: 'This shift belongs to another store.',
    id: 'Shift ini milik toko lain.',
    fr: 'Cette session appartient à une autre boutique.',
  },
  'error.TRAINING_DISABLED': {
    en: 'Training mode is off for this store.',
    id: 'Mode latihan nonaktif untuk toko ini.',
    fr: 'Le mode formation est désactivé pour cette boutique.',
  },
  'error.TRAINING_BLOCKED': {
    en: 'Not available in training mode.',
    id: 'Tidak tersedia di mode latihan.',
    fr: 'Indisponible en mode formation.',
  },
  'error.TRAINING_REAL_PAYMENT': {
    en: 'A connected payment terminal never charges in training mode.',
    id: 'Terminal pembayaran yang terhubung tidak pernah menagih di mode latihan.',
    fr: 'Un terminal de paiement connecté n’encaisse jamais en mode formation.',
  },
  'error.TRAINING_STOPPED': {
    en: 'This training session is already over.',
    id: 'Sesi latihan ini sudah selesai.',
    fr: 'Cette session de formation est déjà terminée.',
  },
  'error.TRAINING_UNKNOWN': {
    en: 'Unknown training session.',
    id: 'Sesi latihan tidak dikenal.',
    fr: 'Session de formation inconnue.',
  },
  'error.UNKNOWN_CUSTOMER': { en: 'Unknown customer.', id: 'Pelanggan tidak dikenal.', fr: 'Client inconnu.' },
  'error.CUSTOMER_INACTIVE': {
    en: 'This customer is deactivated.',
    id: 'Pelanggan ini nonaktif.',
    fr: 'Ce client est désactivé.',
  },
  'error.CUSTOMER_REQUIRED': { en: 'Choose a customer.', id: 'Pilih pelanggan.', fr: 'Choisissez un client.' },
  'error.ACCOUNT_CUSTOMER_REQUIRED': {
    en: 'An account payment needs a customer attached to the ticket.',
    id: 'Pembayaran ke akun butuh pelanggan di pesanan.',
    fr: 'Un paiement sur compte demande un client rattaché au ticket.',
  },
  'error.UNKNOWN_DEPOSIT': {
    en: 'Deposit not found.',
    id: 'Uang muka (DP) tidak ditemukan.',
    fr: 'Acompte introuvable.',
  },
  'error.VALUE_PAYMENT_METHOD': {
    en: 'Money held for a customer is never paid or given back through an account.',
    id: 'Uang titipan pelanggan tidak pernah dibayar atau dikembalikan lewat akun.',
    fr: 'L’argent détenu pour un client ne se paie ni ne se rend jamais par un compte.',
  },
  'error.UNKNOWN_ENGAGEMENT': { en: 'Order not found.', id: 'Pesanan tidak ditemukan.', fr: 'Commande introuvable.' },
  'error.INVALID_CASH_ROUNDING': {
    en: 'Rounding: pick none, 100, 500 or 1,000.',
    id: 'Pembulatan: pilih tidak ada, 100, 500 atau 1.000.',
    fr: 'Arrondi : choisissez aucun, 100, 500 ou 1 000.',
  },
} satisfies TextRows
