import type { TextRows } from '../../shared/core/texts.ts'

/** What receipts, bills and order vouchers say, on paper and in messages, and the screens that print and send them. */
export const documents = {
  // On the receipt
  'receipt.comp': { en: 'Comp', id: 'Komplimen', fr: 'Offert' },
  'receipt.totalLine': { en: 'Total: {total}', id: 'Total: {total}', fr: 'Total : {total}' },
  'receipt.tendered': { en: '{name} received', id: '{name} diterima', fr: '{name} : reçu' },
  'receipt.changeGiven': { en: 'Change given', id: 'Kembalian diberikan', fr: 'Monnaie rendue' },
  'receipt.voidTitle': { en: 'VOID', id: 'PEMBATALAN', fr: 'ANNULATION' },
  'receipt.reviewTitleDefault': {
    en: 'Your review matters',
    id: 'Ulasan Anda berarti bagi kami',
    fr: 'Votre avis compte',
  },

  // Prepaid value sold or used on a receipt

  // The receipt on screen
  'receipt.saleReceipt': { en: 'Sales receipt', id: 'Struk penjualan', fr: 'Reçu de vente' },
  'receipt.notFound': { en: 'Receipt not found.', id: 'Struk tidak ditemukan.', fr: 'Reçu introuvable.' },
  'receipt.newSale': { en: 'New sale', id: 'Penjualan baru', fr: 'Nouvelle vente' },
  'receipt.share': { en: 'Share', id: 'Bagikan', fr: 'Partager' },
  'receipt.shareTitle': { en: 'Tobrena receipt', id: 'Struk Tobrena', fr: 'Reçu Tobrena' },
  'receipt.copied': { en: 'Receipt copied.', id: 'Struk disalin.', fr: 'Reçu copié.' },

  // Refunding a sale
  'receipt.refund': { en: 'Refund', id: 'Refund', fr: 'Rembourser' },
  'receipt.otherShop': {
    en: 'From {shop}: refunds and corrections are made there.',
    id: 'Dari {shop}: refund dan koreksi dilakukan di sana.',
    fr: 'De {shop} : les remboursements et les corrections se font là-bas.',
  },
  'receipt.refundTitle': { en: 'Refund this sale', id: 'Refund penjualan ini', fr: 'Rembourser cette vente' },
  'receipt.refundNotice': {
    en: 'Select the returned quantities and how the money goes back. Switch off “Return to stock” for spoilt or opened goods; the refund is recorded in the history.',
    id: 'Pilih jumlah yang dikembalikan dan cara uang kembali. Matikan “Kembalikan ke stok” untuk barang rusak atau sudah dibuka; refund tercatat di riwayat.',
    fr: 'Choisissez les quantités rendues et le mode de remboursement. Désactivez « Remettre en stock » pour un article abîmé ou ouvert ; le remboursement reste dans l’historique.',
  },
  'receipt.refundNoticeNoStock': {
    en: 'Select the returned quantities and how the money goes back. The refund is recorded in the history.',
    id: 'Pilih jumlah yang dikembalikan dan cara uang kembali. Refund tercatat di riwayat.',
    fr: 'Choisissez les quantités rendues et le mode de remboursement. Le remboursement reste dans l’historique.',
  },
  'receipt.refundQty': { en: 'Refunded quantity {name}', id: 'Jumlah refund {name}', fr: 'Quantité remboursée {name}' },
  'receipt.refundReason': { en: 'Refund reason', id: 'Alasan refund', fr: 'Motif du remboursement' },
  'receipt.refundEmpty': {
    en: 'Enter at least one quantity to refund.',
    id: 'Isi minimal satu jumlah untuk di-refund.',
    fr: 'Saisissez au moins une quantité à rembourser.',
  },
  'receipt.refundDone': { en: 'Refund recorded.', id: 'Refund tercatat.', fr: 'Remboursement enregistré.' },

  // Sending it by e-mail
  'receipt.emailShort': { en: 'E-mail', id: 'Email', fr: 'E-mail' },
  'receipt.emailTitle': { en: 'Email the receipt', id: 'Kirim struk lewat email', fr: 'Envoyer le reçu par e-mail' },
  'receipt.emailRefundTitle': {
    en: 'Send the refund receipt',
    id: 'Kirim struk refund',
    fr: 'Envoyer le reçu de remboursement',
  },
  'receipt.emailNotice': {
    en: 'The receipt is queued on this device, then sent by the server after sync. It is not delivered yet at this stage.',
    id: 'Struk dikirim begitu kasir tersambung ke server. Statusnya muncul di struk ini.',
    fr: 'Le reçu est mis en file sur cet appareil, puis envoyé par le serveur après synchronisation. Il n’est pas encore remis à ce stade.',
  },
  'receipt.emailTo': { en: 'Customer email address', id: 'Alamat email pelanggan', fr: 'Adresse e-mail du client' },
  'receipt.emailPlaceholder': { en: 'name@example.com', id: 'nama@example.com', fr: 'nom@example.com' },
  'receipt.emailInvalid': {
    en: 'Enter a single valid email address.',
    id: 'Isi satu alamat email yang valid.',
    fr: 'Saisissez une seule adresse e-mail valide.',
  },
  'receipt.emailSubmit': { en: 'Queue email', id: 'Kirim email', fr: 'Mettre en file d’envoi' },
  'receipt.emailQueued': {
    en: 'Email queued. Sending will be confirmed after sync.',
    id: 'Email akan dikirim. Statusnya muncul di struk ini.',
    fr: 'E-mail en file. L’envoi sera confirmé après synchronisation.',
  },
  'receipt.emailOffline': {
    en: 'Offline: email queued, it will go out after the next sync.',
    id: 'Offline: email dikirim begitu kasir tersambung lagi.',
    fr: 'Hors ligne : e-mail en file, il partira après la prochaine synchronisation.',
  },
  'receipt.emailDemo': {
    en: 'Demo mode: the email is saved on this device but will never be sent.',
    id: 'Mode demo: email disimpan di perangkat ini, tetapi tidak akan dikirim.',
    fr: 'Mode démo : l’e-mail est gardé sur cet appareil mais ne sera jamais envoyé.',
  },
  'syncStatus.type.email.outcome': { en: 'E-mail sent', id: 'Email dikirim', fr: 'E-mail envoyé' },
  'receipt.emails': { en: 'Email sends', id: 'Pengiriman email', fr: 'Envois par e-mail' },
  'receipt.emailDisclaimer': {
    en: 'The mail server never guarantees delivery to the recipient’s inbox.',
    id: 'Server email tidak pernah menjamin pesan sampai ke kotak masuk penerima.',
    fr: 'Le serveur de messagerie ne garantit jamais l’arrivée dans la boîte du destinataire.',
  },
  'receipt.pendingSync': { en: 'Waiting for sync', id: 'Menunggu sinkronisasi', fr: 'En attente de synchronisation' },
  'receipt.status.queued': { en: 'Queued', id: 'Menunggu dikirim', fr: 'En file' },
  'receipt.status.sending': { en: 'Sending', id: 'Mengirim', fr: 'Envoi en cours' },
  'receipt.status.sent': {
    en: 'Handed to the mail server',
    id: 'Diserahkan ke server email',
    fr: 'Remis au serveur de messagerie',
  },
  'receipt.status.failed': { en: 'Sending failed', id: 'Gagal dikirim', fr: 'Échec de l’envoi' },
  'receipt.status.bounced': {
    en: 'Rejected by the recipient',
    id: 'Ditolak oleh penerima',
    fr: 'Rejeté par le destinataire',
  },

  // Sending it on WhatsApp
  'whatsapp.button': { en: 'WhatsApp', id: 'WhatsApp', fr: 'WhatsApp' },
  'whatsapp.title': {
    en: 'Send the receipt on WhatsApp',
    id: 'Kirim struk lewat WhatsApp',
    fr: 'Envoyer le reçu par WhatsApp',
  },
  'whatsapp.notice': {
    en: 'The till opens WhatsApp with the receipt already written: press Send in WhatsApp. Offline, the message goes out as soon as the phone is back online.',
    id: 'WhatsApp terbuka dengan struk yang sudah tertulis: tekan Kirim di WhatsApp. Saat offline, pesan terkirim begitu HP online lagi.',
    fr: 'La caisse ouvre WhatsApp avec le reçu déjà écrit : appuyez sur Envoyer dans WhatsApp. Hors ligne, le message part dès que le téléphone retrouve le réseau.',
  },
  'whatsapp.phone': { en: 'Customer WhatsApp number', id: 'Nomor WhatsApp pelanggan', fr: 'Numéro WhatsApp du client' },
  'whatsapp.phoneHelp': {
    en: 'Indonesian number starting 08…, or a foreign number with + and the country code.',
    id: 'Nomor Indonesia diawali 08…, atau nomor luar negeri dengan + dan kode negara.',
    fr: 'Numéro indonésien commençant par 08…, ou numéro étranger avec + et l’indicatif du pays.',
  },
  'whatsapp.invalid': {
    en: 'Invalid number. Examples: 0812 3456 7890, +62 812 3456 7890 or +33 6 12 34 56 78.',
    id: 'Nomor tidak valid. Contoh: 0812 3456 7890, +62 812 3456 7890, atau +33 6 12 34 56 78.',
    fr: 'Numéro invalide. Exemples : 0812 3456 7890, +62 812 3456 7890 ou +33 6 12 34 56 78.',
  },
  'whatsapp.preview': { en: 'Message', id: 'Pesan', fr: 'Message' },
  'whatsapp.submit': { en: 'Open WhatsApp', id: 'Buka WhatsApp', fr: 'Ouvrir WhatsApp' },
  'whatsapp.opened': {
    en: 'WhatsApp opened with the message. Press Send in WhatsApp.',
    id: 'WhatsApp terbuka dengan pesannya. Tekan Kirim di WhatsApp.',
    fr: 'WhatsApp est ouvert avec le message. Appuyez sur Envoyer dans WhatsApp.',
  },
  'whatsapp.initiated': { en: 'Opened in WhatsApp', id: 'Dibuka di WhatsApp', fr: 'Ouvert dans WhatsApp' },
  'whatsapp.disclaimer': {
    en: 'WhatsApp was opened with the receipt: the till cannot confirm it was sent to the customer.',
    id: 'WhatsApp dibuka dengan struk: belum pasti struknya terkirim ke pelanggan.',
    fr: 'WhatsApp a été ouvert avec le reçu : la caisse ne peut pas confirmer son envoi au client.',
  },
  'whatsapp.taxIncluded': { en: 'included', id: 'termasuk', fr: 'incluse' },

  // Registration numbers, taxes and payment proofs printed on documents

  // Copies of a receipt
  'documents.reprint': { en: 'Reprint (copy {n})', id: 'Cetak ulang (salinan {n})', fr: 'Réimprimer (copie {n})' },
  'documents.reprintShort': { en: 'Reprint', id: 'Cetak ulang', fr: 'Réimprimer' },
  'documents.copies': { en: 'Printed copies', id: 'Salinan tercetak', fr: 'Copies imprimées' },
  'documents.copyRow': { en: 'Copy {n} · {name}', id: 'Salinan {n} · {name}', fr: 'Copie {n} · {name}' },
  'documents.copyLabel': {
    en: 'Copy {n} · receipt {number}',
    id: 'Salinan {n} · struk {number}',
    fr: 'Copie {n} · reçu {number}',
  },

  // The bill given before payment
  'documents.billButton': { en: 'Bill', id: 'Tagihan', fr: 'Addition' },
  'documents.billLabel': {
    en: 'Bill {name} · v{version}',
    id: 'Tagihan {name} · v{version}',
    fr: 'Addition {name} · v{version}',
  },
  'documents.billReprint': { en: 'Reprint bill', id: 'Cetak ulang tagihan', fr: 'Réimprimer l’addition' },
  'documents.billDone': {
    en: 'Bill v{version} sent to print',
    id: 'Tagihan v{version} dikirim untuk dicetak',
    fr: 'Addition v{version} envoyée à l’impression',
  },
  'documents.billCopyDone': {
    en: 'Copy {n} of bill v{version} sent to print',
    id: 'Salinan {n} tagihan v{version} dikirim untuk dicetak',
    fr: 'Copie {n} de l’addition v{version} envoyée à l’impression',
  },
  'documents.billCurrent': {
    en: 'Bill given · v{version}',
    id: 'Tagihan diberikan · v{version}',
    fr: 'Addition donnée · v{version}',
  },
  'documents.billStale': {
    en: 'Bill v{version} out of date',
    id: 'Tagihan v{version} sudah tidak sesuai',
    fr: 'Addition v{version} pas à jour',
  },
  'documents.billReference': {
    en: 'Bill reference: {number}',
    id: 'Referensi tagihan: {number}',
    fr: 'Référence de l’addition : {number}',
  },
  'documents.billPaid': { en: 'Already paid: {amount}', id: 'Sudah dibayar: {amount}', fr: 'Déjà payé : {amount}' },
  'documents.billDue': { en: 'Still to pay: {amount}', id: 'Sisa bayar: {amount}', fr: 'Reste à payer : {amount}' },
  'documents.whatsappBill': { en: 'Nota · WhatsApp', id: 'Tagihan · WhatsApp', fr: 'Addition · WhatsApp' },
  'documents.billShareNotice': {
    en: 'Share this bill before payment. WhatsApp opens with the text ready; confirm sending there.',
    id: 'Bagikan tagihan ini sebelum pembayaran. WhatsApp terbuka dengan teks siap kirim: tekan Kirim di sana.',
    fr: 'Partagez cette addition avant le paiement. WhatsApp s’ouvre avec le texte prêt ; confirmez l’envoi là-bas.',
  },
  'documents.billChanged': {
    en: 'This bill has changed. Close this preview and open it again before sharing.',
    id: 'Tagihan ini berubah. Tutup pratinjau ini dan buka lagi sebelum membagikannya.',
    fr: 'Cette addition a changé. Fermez cet aperçu et rouvrez-le avant de partager.',
  },
  // At the payment, where another sum is asked for by now
  'documents.billSays': {
    en: 'On the guests’ bill: {amount}',
    id: 'Di tagihan tamu: {amount}',
    fr: 'Sur l’addition : {amount}',
  },
  'documents.billAnew': { en: 'Print a new one', id: 'Cetak baru', fr: 'Réimprimer' },
  'documents.billRequiredTitle': {
    en: 'Print the bill first',
    id: 'Cetak tagihan dulu',
    fr: 'Imprimez d’abord l’addition',
  },
  'documents.billRequired': {
    en: 'This shop requires a bill before payment for dine-in tickets. Print the latest bill, then take the payment.',
    id: 'Toko ini mewajibkan tagihan sebelum pembayaran untuk pesanan makan di tempat. Cetak tagihan terbaru, lalu terima pembayarannya.',
    fr: 'Cette boutique exige une addition avant le paiement des tickets sur place. Imprimez la dernière addition, puis encaissez.',
  },
  'documents.billedTitle': { en: 'Bill already given', id: 'Tagihan sudah diberikan', fr: 'Addition déjà donnée' },
  'documents.billedRefusal': {
    en: 'A bill was given for {names}. Release the bill first to merge or split the ticket.',
    id: 'Tagihan sudah diberikan untuk {names}. Buka lagi tagihannya dulu untuk menggabung atau memisah pesanan.',
    fr: 'Une addition a été donnée pour {names}. Rouvrez-la d’abord pour fusionner ou diviser le ticket.',
  },
  'documents.unbill': { en: 'Release bill', id: 'Buka lagi tagihan', fr: 'Rouvrir l’addition' },
  'documents.unbillTitle': { en: 'Release the bill?', id: 'Buka lagi tagihan?', fr: 'Rouvrir l’addition ?' },
  'documents.unbillBody': {
    en: '{name} can be merged or split again. The bill already printed stays traced.',
    id: '{name} dapat digabung atau dipisah lagi. Tagihan yang sudah dicetak tetap tercatat.',
    fr: '{name} pourra de nouveau être fusionné ou divisé. L’addition déjà imprimée reste tracée.',
  },
  'documents.unbillReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'documents.unbillReasonHint': { en: 'Optional', id: 'Opsional', fr: 'Facultatif' },
  'documents.unbillDone': { en: 'Bill released', id: 'Tagihan dibuka lagi', fr: 'Addition rouverte' },

  // Order vouchers and deposit receipts
  'order.doc.voucherLabel': {
    en: 'Order voucher #{number}',
    id: 'Bukti pesanan #{number}',
    fr: 'Bon de commande #{number}',
  },
  'order.doc.depositLabel': { en: 'Deposit #{number}', id: 'Uang muka #{number}', fr: 'Acompte #{number}' },

  // The receipts list
  'sales.title': { en: 'Receipts & refunds', id: 'Struk & refund', fr: 'Reçus et remboursements' },
  'sales.search': {
    en: 'Receipt number, customer name…',
    id: 'Nomor struk, pelanggan…',
    fr: 'Numéro de reçu, nom du client…',
  },
  'sales.empty': { en: 'No receipts yet', id: 'Belum ada struk', fr: 'Aucun reçu pour l’instant' },
  'sales.emptyHint': {
    en: 'Each sale leaves its receipt here.',
    id: 'Struk setiap penjualan tersimpan di sini.',
    fr: 'Le reçu de chaque vente arrive ici.',
  },
  'sales.receipt': { en: 'Receipt', id: 'Struk', fr: 'Reçu' },
  'sales.payment': { en: 'Payment', id: 'Pembayaran', fr: 'Paiement' },
  'sales.refund': { en: 'Refund', id: 'Refund', fr: 'Remboursement' },
  'sales.refunded': { en: 'Refunded', id: 'Di-refund', fr: 'Remboursée' },
  'sales.void': { en: 'Void', id: 'Pembatalan', fr: 'Annulation' },
  'sales.voided': { en: 'Voided', id: 'Dibatalkan', fr: 'Annulée' },

  // Stock documents and suppliers
  'documents.document': { en: 'Document', id: 'Dokumen', fr: 'Document' },
  'documents.newSupplier': { en: 'Supplier', id: 'Pemasok', fr: 'Fournisseur' },

  // Printers and the cash drawer
  'printer.defaultName': { en: 'Printer', id: 'Printer', fr: 'Imprimante' },
  'printer.select': { en: 'Select', id: 'Pilih', fr: 'Choisir' },
  'printer.selected': {
    en: 'Printer selected. Save the settings.',
    id: 'Printer dipilih. Simpan pengaturannya.',
    fr: 'Imprimante choisie. Enregistrez les réglages.',
  },
  'printer.none': {
    en: 'No printer found. Check the connection or enter the network address.',
    id: 'Printer tidak ditemukan. Periksa koneksinya atau isi alamat jaringan.',
    fr: 'Aucune imprimante trouvée. Vérifiez la connexion ou saisissez l’adresse réseau.',
  },
  'printer.bluetooth': {
    en: 'Allow Bluetooth in Android settings, then try again.',
    id: 'Izinkan Bluetooth di pengaturan Android, lalu coba lagi.',
    fr: 'Autorisez le Bluetooth dans les réglages Android, puis réessayez.',
  },
  'printer.browserHint': {
    en: 'Use the printers available in the browser’s print dialog.',
    id: 'Gunakan printer yang tersedia di dialog cetak browser.',
    fr: 'Utilisez les imprimantes proposées par la fenêtre d’impression du navigateur.',
  },
  'printer.dialogOpen': { en: 'Print dialog opened.', id: 'Dialog cetak dibuka.', fr: 'Fenêtre d’impression ouverte.' },
  'printer.sent': {
    en: 'Receipt sent to the printer.',
    id: 'Struk dikirim ke printer.',
    fr: 'Reçu envoyé à l’imprimante.',
  },
  'printer.failed': {
    en: 'Printing failed. The receipt is saved.',
    id: 'Gagal mencetak. Struk sudah tersimpan.',
    fr: 'Échec de l’impression. Le reçu est enregistré.',
  },
  'printer.testLine': { en: 'PRINT TEST', id: 'TES CETAK', fr: 'TEST D’IMPRESSION' },
  'printer.testNote': {
    en: 'This is a test document. No sale was recorded.',
    id: 'Ini dokumen tes. Tidak ada penjualan yang dicatat.',
    fr: 'Ceci est un document de test. Aucune vente n’a été enregistrée.',
  },
  'printer.drawerSent': {
    en: 'Command sent to the cash drawer.',
    id: 'Perintah dikirim ke laci kas.',
    fr: 'Commande envoyée au tiroir-caisse.',
  },
  'printer.drawerFailed': {
    en: 'Could not open the drawer.',
    id: 'Laci tidak dapat dibuka.',
    fr: 'Impossible d’ouvrir le tiroir.',
  },
  'printer.drawerNative': {
    en: 'The cash drawer needs a printer connected to the Android app.',
    id: 'Laci kas memerlukan printer yang terhubung ke aplikasi Android.',
    fr: 'Le tiroir-caisse a besoin d’une imprimante reliée à l’application Android.',
  },
} satisfies TextRows
