import type { TextRows } from '../../shared/core/texts.ts'

/** What the till says when money is taken, shared between payers, tipped or given back. */
export const checkout = {
  // The payment sheet
  'checkout.title': { en: 'Charge ticket', id: 'Bayar pesanan', fr: 'Encaisser le ticket' },
  'checkout.submit': { en: 'Confirm payment', id: 'Konfirmasi pembayaran', fr: 'Valider le paiement' },
  'checkout.remaining': { en: 'Left to pay', id: 'Sisa bayar', fr: 'Reste à payer' },
  'checkout.changeOf': { en: 'for {note}', id: 'untuk uang {note}', fr: 'pour {note}' },
  'checkout.change': { en: 'Change due', id: 'Kembalian', fr: 'Monnaie à rendre' },
  'checkout.rounding': { en: 'Cash rounding', id: 'Pembulatan tunai', fr: 'Arrondi espèces' },
  'checkout.fees': { en: 'Payment fee', id: 'Biaya pembayaran', fr: 'Frais de paiement' },
  'checkout.toCollect': { en: 'To collect', id: 'Yang ditagih', fr: 'À encaisser' },
  'checkout.quickAmounts': { en: 'Quick amounts', id: 'Nominal cepat', fr: 'Montants rapides' },
  'checkout.exact': { en: 'Exact amount', id: 'Uang pas', fr: 'Montant exact' },
  'checkout.whole': { en: 'Exact amount', id: 'Nominal pas', fr: 'Montant exact' },
  'checkout.other': { en: 'Other', id: 'Lainnya', fr: 'Autre' },
  'checkout.splitAction': { en: 'Split', id: 'Metode lain', fr: 'Autre mode' },
  'checkout.split': { en: 'Add a split payment', id: 'Tambah metode lain', fr: 'Ajouter un autre mode' },
  'checkout.backFirst': { en: 'Give money back first', id: 'Kembalikan uang dulu', fr: 'Rendre l’argent d’abord' },
  'checkout.settled': { en: 'Paid', id: 'Lunas', fr: 'Réglé' },
  'checkout.handOut': { en: '{amount} back', id: 'Kembali {amount}', fr: '{amount} à rendre' },
  'checkout.leavePaid': {
    en: 'Money has come already',
    id: 'Uangnya sudah masuk',
    fr: 'De l’argent est déjà arrivé',
  },
  'checkout.leavePaidBody': {
    en: '{amount} of this order is confirmed. It stays with the order: charge it again to go on.',
    id: '{amount} dari pesanan ini sudah terkonfirmasi. Uangnya tetap tercatat di pesanan ini: tekan Bayar lagi untuk melanjutkan.',
    fr: '{amount} de cette commande sont confirmés. Ils restent avec elle : encaissez-la de nouveau pour continuer.',
  },
  'checkout.goesOn': {
    en: '{amount} was already paid for this order.',
    id: '{amount} sudah dibayar untuk pesanan ini.',
    fr: '{amount} ont déjà été payés pour cette commande.',
  },
  'checkout.feeLine': {
    en: 'Fee {rate}%: {fee} · charge {charge}',
    id: 'Biaya {rate}%: {fee} · tagih {charge}',
    fr: 'Frais {rate} % : {fee} · encaisser {charge}',
  },
  'checkout.feeIncluded': {
    en: 'includes a {fee} payment fee',
    id: 'termasuk biaya pembayaran {fee}',
    fr: 'dont {fee} de frais de paiement',
  },
  'checkout.loyalty': {
    en: { one: 'Loyalty balance: {count} point', other: 'Loyalty balance: {count} points' },
    id: 'Saldo loyalitas: {count} poin',
    fr: { one: 'Solde fidélité : {count} point', other: 'Solde fidélité : {count} points' },
  },
  'checkout.printReceipt': {
    en: 'Print a receipt after the sale',
    id: 'Cetak struk setelah penjualan',
    fr: 'Imprimer un reçu après la vente',
  },
  'checkout.fastPay': {
    en: 'Charge as soon as the amount is picked (this device)',
    id: 'Langsung bayar begitu nominal dipilih (perangkat ini)',
    fr: 'Encaisser dès que le montant est choisi (cet appareil)',
  },
  'checkout.fastPayHint': {
    en: 'One tap on “Exact amount” or a quick amount completes the sale.',
    id: 'Sekali ketuk Uang pas atau nominal cepat, penjualan langsung selesai.',
    fr: 'Un appui sur « Montant exact » ou un montant rapide termine la vente.',
  },
  'checkout.noMethod': {
    en: 'Add a payment method in the catalog.',
    id: 'Tambahkan metode pembayaran di katalog.',
    fr: 'Ajoutez un mode de paiement dans le catalogue.',
  },
  'checkout.positive': {
    en: 'Payments must have positive amounts.',
    id: 'Nominal pembayaran harus lebih dari nol.',
    fr: 'Les paiements doivent être supérieurs à zéro.',
  },
  'checkout.slipNoted': {
    en: '{amount} by {method} is noted by its EDC reference. To change the bank or the amount, empty that field first.',
    id: '{amount} lewat {method} sudah dicatat dengan No. ref EDC. Untuk mengubah bank atau nominal, kosongkan dulu kolom itu.',
    fr: '{amount} par {method} sont notés par leur référence TPE. Pour changer la banque ou le montant, videz d’abord ce champ.',
  },
  'checkout.tickNoted': {
    en: '{amount} by {method} is ticked as received. To change it, tap its mark and switch that off first.',
    id: '{amount} lewat {method} sudah ditandai diterima. Untuk mengubahnya, ketuk tandanya dan matikan dulu.',
    fr: '{amount} par {method} sont cochés comme reçus. Pour changer, touchez la coche et désactivez-la d’abord.',
  },
  'checkout.over': {
    en: '{amount} more than the bill. Give it back to the guest first: see under that payment.',
    id: 'Lebih {amount} dari tagihan. Kembalikan dulu ke tamu: lihat di bawah pembayaran itu.',
    fr: '{amount} de trop. Rendez-les d’abord au client : voyez sous ce paiement.',
  },
  'checkout.overShares': {
    en: 'Guests have paid {amount} more than the bill. Give {amount} back in cash first.',
    id: 'Tamu sudah membayar {amount} lebih dari tagihan. Kembalikan dulu {amount} tunai.',
    fr: 'Les clients ont payé {amount} de plus que l’addition. Rendez d’abord {amount} en espèces.',
  },
  'checkout.overTaken': {
    en: '{amount} more than the bill. Send the payment below back to the guest, then take what is due.',
    id: 'Lebih {amount} dari tagihan. Kembalikan pembayaran di bawah ke tamu, lalu tagih jumlah yang benar.',
    fr: '{amount} de trop. Renvoyez au client le paiement ci-dessous, puis encaissez ce qui est dû.',
  },
  'checkout.repriced': {
    en: 'Prices have changed · {before} → {after}',
    id: 'Harga berubah · {before} → {after}',
    fr: 'Les prix ont changé · {before} → {after}',
  },
  'checkout.insufficient': {
    en: 'The amount received does not cover the total.',
    id: 'Uang yang diterima kurang dari total.',
    fr: 'Le montant reçu ne couvre pas le total.',
  },
  'checkout.doneTitle': { en: 'Payment complete', id: 'Pembayaran selesai', fr: 'Paiement terminé' },
  'checkout.doneRest': {
    en: 'Rest {total} · Received {paid}',
    id: 'Sisa {total} · Diterima {paid}',
    fr: 'Reste {total} · Reçu {paid}',
  },
  'checkout.doneMeta': {
    en: 'Total {total} · Received {paid}',
    id: 'Total {total} · Diterima {paid}',
    fr: 'Total {total} · Reçu {paid}',
  },
  'checkout.doneChange': { en: 'change: {change}', id: 'kembalian: {change}', fr: 'monnaie : {change}' },

  // The shop's printed QRIS code
  'qris.show': { en: 'Show QR', id: 'Tampilkan QR', fr: 'Afficher le QR' },
  'qris.alt': { en: "Store's QRIS code", id: 'Kode QRIS toko', fr: 'Code QRIS de la boutique' },
  'qris.untick': {
    en: 'Switch it off if this money has gone back to the guest, or never came.',
    id: 'Matikan jika uang ini sudah dikembalikan ke tamu atau ternyata belum masuk.',
    fr: 'Décochez si cet argent a été rendu au client ou n’est jamais arrivé.',
  },
  'qris.hint': {
    en: 'The customer scans the QR and pays the exact amount. Check the payment notification (bank app or the customer’s success screen) before confirming.',
    id: 'Pelanggan memindai QR dan membayar nominal yang tepat. Sebelum konfirmasi, periksa notifikasi pembayaran (di aplikasi bank Anda, atau tanda berhasil di HP pelanggan).',
    fr: 'Le client scanne le QR et paie le montant exact. Vérifiez la notification de paiement (application bancaire ou écran de succès du client) avant de confirmer.',
  },
  'qris.askedNext': {
    en: '{what} It is asked on the next page.',
    id: '{what} Ini diminta di halaman berikutnya.',
    fr: '{what} C’est demandé à la page suivante.',
  },
  'qris.verifiedLabel': { en: 'Payment verified', id: 'Pembayaran sudah dicek', fr: 'Paiement vérifié' },
  'qris.tickFirst': {
    en: 'Tick “Payment verified” once the payment has arrived.',
    id: 'Centang “Pembayaran sudah dicek” setelah pembayaran masuk.',
    fr: 'Cochez « Paiement vérifié » une fois le paiement arrivé.',
  },
  'qris.reference': {
    en: 'Payment reference (optional)',
    id: 'Referensi pembayaran (opsional)',
    fr: 'Référence du paiement (facultative)',
  },
  'qris.confirm': { en: 'Payment received', id: 'Pembayaran diterima', fr: 'Paiement reçu' },
  'qris.verified': { en: 'QRIS verified', id: 'QRIS sudah dicek', fr: 'QRIS vérifié' },
  'qris.back': { en: 'Back', id: 'Kembali', fr: 'Retour' },
  'qris.image': {
    en: "Store's static QRIS image",
    id: 'Gambar QRIS statis toko',
    fr: 'Image du QRIS statique de la boutique',
  },
  'qris.imageHelp': {
    en: 'A photo or screenshot of the QRIS from your bank. It is shown full screen when the customer pays by QRIS.',
    id: 'Foto atau tangkapan layar QRIS dari bank Anda. Ditampilkan layar penuh saat pelanggan membayar dengan QRIS.',
    fr: 'Une photo ou une capture du QRIS de votre banque. Elle s’affiche en plein écran quand le client paie par QRIS.',
  },
  'qris.noImage': {
    en: 'No QRIS image yet: add the store’s QRIS in Catalog › Payment methods.',
    id: 'Belum ada gambar QRIS: tambahkan QRIS toko di Dashboard › Pengaturan › Pembayaran.',
    fr: 'Pas encore d’image QRIS : ajoutez le QRIS de la boutique dans Dashboard › Réglages › Paiements.',
  },
  'qris.upload': { en: 'Choose QRIS image', id: 'Pilih gambar QRIS', fr: 'Choisir l’image QRIS' },
  'qris.remove': { en: 'Remove image', id: 'Hapus gambar', fr: 'Retirer l’image' },

  // Loyalty points
  'points.title': { en: 'Use loyalty points', id: 'Pakai poin loyalitas', fr: 'Utiliser les points fidélité' },
  'points.use': { en: 'Use points', id: 'Pakai poin', fr: 'Utiliser les points' },
  'points.submit': { en: 'Use points', id: 'Pakai poin', fr: 'Utiliser les points' },
  'points.amount': { en: 'Points to use', id: 'Poin yang dipakai', fr: 'Points à utiliser' },
  'points.available': {
    en: { one: '{count} point available · 1 point = {value}', other: '{count} points available · 1 point = {value}' },
    id: '{count} poin tersedia · 1 poin = {value}',
    fr: {
      one: '{count} point disponible · 1 point = {value}',
      other: '{count} points disponibles · 1 point = {value}',
    },
  },
  'points.insufficient': { en: 'Not enough points.', id: 'Poin tidak cukup.', fr: 'Pas assez de points.' },
  'points.lessThanDiscount': {
    en: 'The order has {amount} off already, which is worth more than these points. Remove that discount first.',
    id: 'Pesanan ini sudah mendapat diskon {amount}, lebih besar dari nilai poin ini. Hapus dulu diskonnya.',
    fr: 'La commande a déjà {amount} de remise, plus que ne valent ces points. Retirez d’abord cette remise.',
  },
  'points.used': {
    en: { one: '{count} point used, −{amount}', other: '{count} points used, −{amount}' },
    id: '{count} poin dipakai, −{amount}',
    fr: { one: '{count} point utilisé, −{amount}', other: '{count} points utilisés, −{amount}' },
  },
  'points.note': {
    en: { one: 'Loyalty: {count} point used', other: 'Loyalty: {count} points used' },
    id: 'Loyalitas: {count} poin dipakai',
    fr: { one: 'Fidélité : {count} point utilisé', other: 'Fidélité : {count} points utilisés' },
  },

  // Dishes that the kitchen was never told to make

  // Splitting the bill
  'split.open': { en: 'Split bill', id: 'Bagi tagihan', fr: 'Partager l’addition' },
  'split.title': { en: 'Split bill', id: 'Bagi tagihan', fr: "Partager l'addition" },
  'split.back': { en: 'Back to payment', id: 'Kembali ke pembayaran', fr: 'Retour au paiement' },
  'split.mode': { en: 'How to split', id: 'Cara membagi', fr: 'Mode de partage' },
  'split.equal': { en: 'Evenly', id: 'Sama rata', fr: 'À parts égales' },
  'split.byItem': { en: 'By item', id: 'Per produk', fr: 'Par article' },
  'split.people': { en: 'Number of people', id: 'Jumlah orang', fr: 'Nombre de personnes' },
  'split.base': { en: 'Splitting {amount}', id: 'Yang dibagi {amount}', fr: 'À partager : {amount}' },
  'split.part': { en: 'Part {n}', id: 'Bagian {n}', fr: 'Part {n}' },
  'split.lastAbsorbs': {
    en: 'The last part takes the rounding remainder, so the parts add up to the total.',
    id: 'Selisih pembulatan masuk ke bagian terakhir, jadi jumlahnya sama dengan total.',
    fr: 'La dernière part prend le reste de l’arrondi : la somme des parts fait le total.',
  },
  'split.createEqual': {
    en: { one: 'Create {count} payment', other: 'Create {count} payments' },
    id: 'Buat {count} pembayaran',
    fr: { one: 'Créer {count} paiement', other: 'Créer {count} paiements' },
  },
  'split.payer': { en: 'Payer name (optional)', id: 'Nama pembayar (opsional)', fr: 'Nom du payeur (facultatif)' },
  'split.left': { en: '{count} of {total} left', id: 'Sisa {count} dari {total}', fr: 'Reste {count} sur {total}' },
  'split.allPaid': { en: 'Already split', id: 'Sudah dibagi', fr: 'Déjà réparti' },
  'split.nothingLeft': {
    en: 'Every item is already in a part.',
    id: 'Semua produk sudah masuk ke bagian.',
    fr: 'Tous les articles sont déjà dans une part.',
  },
  'split.takeAll': { en: 'Select everything left', id: 'Pilih semua sisanya', fr: 'Prendre tout le reste' },
  'split.chargesNote': {
    en: "Discounts, service and PB1 are already in each item's amount.",
    id: 'Diskon, layanan, dan PB1 sudah termasuk dalam nominal tiap produk.',
    fr: 'Remises, service et PB1 sont déjà dans le montant de chaque article.',
  },
  'split.partAmount': { en: 'This part', id: 'Bagian ini', fr: 'Cette part' },
  'split.addPart': { en: 'Add part · {amount}', id: 'Tambah bagian · {amount}', fr: 'Ajouter la part · {amount}' },
  'split.pickLine': {
    en: 'Pick at least one item for this part.',
    id: 'Pilih minimal satu produk untuk bagian ini.',
    fr: 'Choisissez au moins un article pour cette part.',
  },
  'split.unassigned': { en: 'Not split yet {amount}', id: 'Belum dibagi {amount}', fr: 'Reste à répartir {amount}' },

  // Tips at the payment
  'tip.label': { en: 'Tip', id: 'Tip', fr: 'Pourboire' },
  'tip.add': { en: 'Add tip', id: 'Tambah tip', fr: 'Ajouter un pourboire' },
  'tip.none': { en: 'No tip', id: 'Tanpa tip', fr: 'Sans pourboire' },
  'tip.custom': { en: 'Other amount', id: 'Nominal lain', fr: 'Autre montant' },
  'tip.fromChange': { en: 'Keep change as tip', id: 'Kembalian jadi tip', fr: 'Garder la monnaie en pourboire' },
  'tip.amount': { en: 'Tip amount', id: 'Nominal tip', fr: 'Montant du pourboire' },
  'tip.staff': { en: 'Shared between', id: 'Dibagi untuk', fr: 'Partagé entre' },
  'tip.withTip': { en: '{total} + tip {tip}', id: '{total} + tip {tip}', fr: '{total} + pourboire {tip}' },
  'tip.high': {
    en: 'Tip above 30% of the total',
    id: 'Tip lebih dari 30% total',
    fr: 'Pourboire supérieur à 30 % du total',
  },
  'tip.cashShort': {
    en: 'The cash handed over must cover the amount due plus the tip.',
    id: 'Uang tunai yang diterima harus cukup untuk tagihan dan tip.',
    fr: 'Les espèces reçues doivent couvrir le montant dû et le pourboire.',
  },
  'tip.afterwards': {
    en: 'The bill is paid without this payment: add its tip on the receipt afterwards.',
    id: 'Tagihan sudah lunas tanpa pembayaran ini: tambahkan tipnya di struk sesudahnya.',
    fr: 'L’addition est réglée sans ce paiement : ajoutez son pourboire sur le reçu ensuite.',
  },
  'tip.inMoney': {
    en: 'This payment takes no tip: give it with another one.',
    id: 'Pembayaran ini tidak menerima tip: bayar tipnya dengan metode lain.',
    fr: 'Ce paiement n’accepte pas de pourboire : réglez-le par un autre mode.',
  },
  'tip.offAccount': {
    en: 'A tip cannot go on an account: pay it with another method.',
    id: 'Tip tidak dapat dibebankan ke akun: bayar dengan metode lain.',
    fr: 'Un pourboire ne peut pas aller sur un compte : réglez-le par un autre mode.',
  },

  // Tips added after the sale
  'tip.notOnShare': {
    en: 'A tip goes with the payment that closes the bill.',
    id: 'Tip ikut pembayaran yang melunasi tagihan.',
    fr: 'Le pourboire va avec le paiement qui solde l’addition.',
  },
  'tip.later': { en: 'Tips added afterwards', id: 'Tip ditambahkan kemudian', fr: 'Pourboires ajoutés après coup' },
  'tip.sale': { en: 'Receipt {number}', id: 'Struk {number}', fr: 'Reçu {number}' },
  'tip.method': { en: 'Paid with', id: 'Dibayar dengan', fr: 'Payé par' },
  'tip.who': { en: 'Who', id: 'Untuk siapa', fr: 'Pour qui' },
  'tip.noStaff': {
    en: 'Default: the person who took the order',
    id: 'Otomatis: yang menerima pesanan',
    fr: 'Par défaut : la personne qui a pris la commande',
  },
  'tip.note': { en: 'Note', id: 'Catatan', fr: 'Note' },
  'tip.added': { en: 'Tip added', id: 'Tip ditambahkan', fr: 'Pourboire ajouté' },

  // Tips in reports and at the close
  'tip.total': { en: 'Tips total', id: 'Total tip', fr: 'Total des pourboires' },
  'tip.count': {
    en: { one: '{count} tip', other: '{count} tips' },
    id: '{count} tip',
    fr: { one: '{count} pourboire', other: '{count} pourboires' },
  },
  'tip.empty': {
    en: 'No tips in this period.',
    id: 'Tidak ada tip pada periode ini.',
    fr: 'Aucun pourboire sur cette période.',
  },
  'tip.cash': { en: 'Cash tips', id: 'Tip tunai', fr: 'Pourboires en espèces' },
  'tip.cashLeft': {
    en: 'Cash tips in the drawer',
    id: 'Tip tunai di laci',
    fr: 'Pourboires en espèces dans le tiroir',
  },
  'tip.paidOut': { en: 'Tips paid out', id: 'Tip dibagikan', fr: 'Pourboires versés' },

  // How the shop handles tips
  'tip.settings': { en: 'Tips', id: 'Tip', fr: 'Pourboires' },
  'tip.enabled': {
    en: 'Take tips at the payment',
    id: 'Terima tip saat pembayaran',
    fr: 'Accepter les pourboires au paiement',
  },
  'tip.help': {
    en: 'The tip is outside sales, taxes and service charge.',
    id: 'Tip di luar penjualan, pajak, dan biaya layanan.',
    fr: 'Le pourboire ne compte ni dans les ventes, ni dans les taxes, ni dans le service.',
  },
  'tip.sharing': { en: 'Tip sharing', id: 'Pembagian tip', fr: 'Partage des pourboires' },
  'tip.mode.direct': { en: 'Direct to the staff', id: 'Langsung ke karyawan', fr: 'Directement à l’équipe' },
  'tip.mode.pool': {
    en: 'Common pool (service pool)',
    id: 'Dikumpulkan bersama (uang servis)',
    fr: 'Pot commun (cagnotte du service)',
  },
  'tip.suggestions': { en: 'Suggested tips', id: 'Saran tip', fr: 'Pourboires proposés' },
  'tip.suggestionsHelp': {
    en: 'Up to 4 amounts in rupiah, separated by commas. Empty = three round amounts above the total.',
    id: 'Maksimal 4 nominal dalam rupiah, dipisahkan koma. Kosong = tiga nominal bulat di atas total.',
    fr: 'Jusqu’à 4 montants en roupies, séparés par des virgules. Vide = trois montants ronds au-dessus du total.',
  },

  // Refunds
  'refund.qty': { en: 'Qty', id: 'Jml', fr: 'Qté' },
  'refund.restock': { en: 'Return to stock', id: 'Kembalikan ke stok', fr: 'Remettre en stock' },
  'refund.variantUnknown': {
    en: 'Doesn’t return to stock, since its variant is unknown. Add it with a stock adjustment.',
    id: 'Tidak kembali ke stok karena variannya tidak diketahui. Tambahkan lewat “Sesuaikan stok”.',
    fr: 'Ne revient pas en stock, car sa variante est inconnue. Ajoutez-le par un ajustement de stock.',
  },
  'refund.via': { en: 'Refunded via', id: 'Dikembalikan lewat', fr: 'Remboursé par' },
  'refund.asPaid': { en: 'As paid ({methods})', id: 'Sesuai pembayaran ({methods})', fr: 'Comme payé ({methods})' },
  'refund.qrisHelp': {
    en: 'QRIS cannot pay money back. Refund in cash or by another method.',
    id: 'QRIS tidak dapat mengembalikan uang. Kembalikan dengan tunai atau metode lain.',
    fr: 'QRIS ne peut pas rendre d’argent. Remboursez en espèces ou par un autre mode.',
  },
  'refund.providerHelp': {
    en: 'A payment confirmed by a terminal can’t be refunded through it. Refund in cash or by another method.',
    id: 'Pembayaran yang dikonfirmasi mesin tidak dikembalikan lewat mesin itu. Kembalikan dengan tunai atau metode lain.',
    fr: 'Un paiement confirmé par un terminal ne se rembourse pas par ce terminal. Remboursez en espèces ou par un autre mode.',
  },
  'refund.back': { en: 'To give back', id: 'Yang dikembalikan', fr: 'À rendre' },
  'refund.paidMeanwhile': {
    en: 'This bill was paid in the meantime. Close this and open it again: the money goes back now.',
    id: 'Tagihan ini baru saja dibayar. Tutup lalu buka lagi: sekarang uangnya yang dikembalikan.',
    fr: 'Cette addition a été payée entre-temps. Fermez puis rouvrez : c’est maintenant l’argent qui est rendu.',
  },
  'refund.owedAgain': {
    en: 'The payment of this bill was taken back in the meantime. Close this and open it again: the bill gets smaller now.',
    id: 'Pembayaran tagihan ini baru saja dibatalkan. Tutup lalu buka lagi: sekarang tagihannya yang dikurangi.',
    fr: 'Le paiement de cette addition a été annulé entre-temps. Fermez puis rouvrez : c’est maintenant l’addition qui baisse.',
  },
  'refund.writtenOffSince': {
    en: 'The debt of this bill was written off in the meantime. Close this and open it again, to see what goes back now.',
    id: 'Utang tagihan ini baru saja dihapus. Tutup lalu buka lagi untuk melihat berapa uang yang dikembalikan.',
    fr: 'La dette de cette addition a été passée en perte entre-temps. Fermez puis rouvrez pour voir ce qui est rendu.',
  },
  'refund.nothing': {
    en: 'No money goes back.',
    id: 'Tidak ada uang yang dikembalikan.',
    fr: 'Aucun argent n’est rendu.',
  },
  'refund.drawer': {
    en: 'The cash comes out of the drawer of {name}.',
    id: 'Uang tunai diambil dari laci {name}.',
    fr: 'Les espèces sortent du tiroir de {name}.',
  },
  'refund.offBill': {
    en: 'It comes off the bill of {name}: {amount}.',
    id: 'Tagihan {name} berkurang {amount}.',
    fr: 'La note de {name} baisse de {amount}.',
  },
  'refund.writtenOff': {
    en: '{amount} was a debt that had been written off: nobody paid it, so no money goes back for it.',
    id: '{amount} adalah utang yang sudah dihapus dan belum pernah dibayar, jadi tidak ada uang kembali untuk bagian ini.',
    fr: '{amount} étaient une dette passée en perte : personne ne l’a payée, rien n’est donc rendu pour cette part.',
  },
  'refund.paidBy': {
    en: '{name} had paid this bill: {amount} of the money is theirs.',
    id: 'Tagihan ini sudah dibayar {name}: {amount} dari uang ini adalah miliknya.',
    fr: '{name} avait payé cette note : {amount} lui reviennent.',
  },
  'refund.all': { en: 'Everything', id: 'Semua barang', fr: 'Tout' },
  'refund.tip': { en: 'Give the tip back too', id: 'Kembalikan tip juga', fr: 'Rendre aussi le pourboire' },
  'refund.tipHelp': {
    en: '{tip}, if everything is refunded',
    id: '{tip}, jika semuanya di-refund',
    fr: '{tip}, si tout est remboursé',
  },
  'refund.total': { en: 'Refund total', id: 'Total refund', fr: 'Total remboursé' },

  // Correcting the method of a payment
  'repay.action': { en: 'Change payment method', id: 'Ubah metode', fr: 'Changer le mode de paiement' },
  'repay.help': {
    en: 'The receipt keeps its number and total; only the method changes. A correction neither charges nor refunds anything.',
    id: 'Nomor dan total struk tetap; hanya metodenya yang berubah. Koreksi tidak menagih atau mengembalikan uang.',
    fr: 'Le reçu garde son numéro et son total ; seul le mode change. Une correction n’encaisse et ne rembourse rien.',
  },
  'repay.part': { en: 'Wrong payment', id: 'Pembayaran yang salah', fr: 'Paiement erroné' },
  'repay.method': { en: 'New method', id: 'Metode baru', fr: 'Nouveau mode' },
  'repay.reason': { en: 'Reason for the correction', id: 'Alasan koreksi', fr: 'Motif de la correction' },
  'repay.done': { en: 'Payment method corrected', id: 'Metode pembayaran dikoreksi', fr: 'Mode de paiement corrigé' },
  'repay.history': { en: 'Corrected payments', id: 'Pembayaran yang dikoreksi', fr: 'Paiements corrigés' },
  'repay.historyRow': {
    en: '{from} → {to} · {name} · {reason}',
    id: '{from} → {to} · {name} · {reason}',
    fr: '{from} → {to} · {name} · {reason}',
  },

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
