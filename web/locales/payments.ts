import type { TextRows } from '../../shared/core/texts.ts'

/** What is said about payments that a provider confirms, and about the proofs kept of the others. */
export const payments = {
  // One payment on its way at the provider
  'payStatus.title': { en: 'Integrated payment', id: 'Pembayaran QRIS / EDC', fr: 'Paiement intégré' },
  'payStatus.back': { en: 'Back', id: 'Kembali', fr: 'Retour' },
  'payStatus.reference': { en: 'Reference', id: 'Referensi', fr: 'Référence' },
  'payStatus.providerRef': { en: 'Provider ref.', id: 'Ref. penyedia', fr: 'Réf. prestataire' },
  'payStatus.cancel': { en: 'Request cancellation', id: 'Minta pembatalan', fr: 'Demander l’annulation' },
  'payStatus.consult': { en: 'Check status', id: 'Cek status', fr: 'Vérifier le statut' },
  'payStatus.retry': { en: 'Try a new payment', id: 'Coba pembayaran baru', fr: 'Tenter un nouveau paiement' },
  'payStatus.stillOpen': {
    en: 'The payment is still waiting for the provider: check its status or request a cancellation first.',
    id: 'Pembayaran masih menunggu penyedia: cek statusnya atau minta pembatalan dulu.',
    fr: 'Le paiement attend encore le prestataire : vérifiez son statut ou demandez d’abord l’annulation.',
  },
  'payStatus.state.created': { en: 'Preparing…', id: 'Menyiapkan…', fr: 'Préparation…' },
  'payStatus.state.awaiting_customer': {
    en: 'Waiting for the customer',
    id: 'Menunggu pelanggan',
    fr: 'En attente du client',
  },
  'payStatus.state.processing': {
    en: 'Processing at the provider',
    id: 'Diproses penyedia',
    fr: 'En cours chez le prestataire',
  },
  'payStatus.state.succeeded': {
    en: 'Confirmed by the provider',
    id: 'Dikonfirmasi penyedia',
    fr: 'Confirmé par le prestataire',
  },
  'payStatus.state.failed': {
    en: 'Declined — no money taken',
    id: 'Ditolak — tidak ada uang yang diambil',
    fr: 'Refusé — rien n’a été prélevé',
  },
  'payStatus.silent': {
    en: 'No answer from the server yet. The customer may have paid already: don’t charge again.',
    id: 'Server belum menjawab. Pelanggan mungkin sudah membayar: jangan tagih lagi.',
    fr: 'Le serveur ne répond pas encore. Le client a peut-être déjà payé : n’encaissez pas à nouveau.',
  },
  'payStatus.alone': {
    en: 'The server doesn’t answer. Has the customer paid? Put the order aside: the till books the money once it hears of it.',
    id: 'Server tidak menjawab. Pelanggan sudah membayar? Simpan dulu pesanannya: uangnya tercatat otomatis begitu ada kabar dari server.',
    fr: 'Le serveur ne répond pas. Le client a payé ? Mettez la commande de côté : la caisse notera l’argent dès qu’elle le saura.',
  },
  'payStatus.offline': {
    en: 'Offline: this payment needs the server. Choose another way to pay.',
    id: 'Offline: pembayaran ini butuh server. Pilih cara bayar lain.',
    fr: 'Hors ligne : ce paiement a besoin du serveur. Choisissez-en un autre.',
  },
  'payStatus.goOn': {
    en: 'Go on without an answer',
    id: 'Lanjut tanpa menunggu',
    fr: 'Continuer sans réponse',
  },
  'payStatus.state.cancel_requested': {
    en: 'Cancellation requested (not confirmed)',
    id: 'Pembatalan diminta (belum dikonfirmasi)',
    fr: 'Annulation demandée (non confirmée)',
  },
  'payStatus.state.cancelled': {
    en: 'Cancelled by the provider',
    id: 'Dibatalkan penyedia',
    fr: 'Annulé par le prestataire',
  },
  'payStatus.state.expired': { en: 'Expired', id: 'Kedaluwarsa', fr: 'Expiré' },
  'payStatus.state.outcome_unknown': { en: 'Outcome unknown', id: 'Hasil belum diketahui', fr: 'Issue inconnue' },
  'payStatus.help.created': {
    en: 'The reference is recorded before the provider is called.',
    id: 'Sedang menghubungi penyedia pembayaran.',
    fr: 'La référence est enregistrée avant l’appel au prestataire.',
  },
  'payStatus.help.awaiting_customer': {
    en: 'The customer pays on the terminal or scans the code.',
    id: 'Pelanggan membayar di mesin EDC atau memindai kode.',
    fr: 'Le client paie sur le TPE ou scanne le code.',
  },
  'payStatus.help.processing': {
    en: 'The provider is processing the payment.',
    id: 'Penyedia sedang memproses pembayaran.',
    fr: 'Le prestataire traite le paiement.',
  },
  'payStatus.help.succeeded': {
    en: 'Money confirmed by the provider. The sale completes with this payment.',
    id: 'Uang dikonfirmasi penyedia. Penjualan selesai dengan pembayaran ini.',
    fr: 'Argent confirmé par le prestataire. La vente se termine avec ce paiement.',
  },
  'payStatus.used': {
    en: 'Somebody has settled this payment already: it pays for nothing here.',
    id: 'Pembayaran ini sudah diselesaikan: tidak bisa dipakai lagi di sini.',
    fr: 'Ce paiement a déjà été traité : il ne règle rien ici.',
  },
  'payStatus.help.failed': {
    en: 'The provider declined: no money was taken. You may try a new payment.',
    id: 'Penyedia menolak: tidak ada uang yang diambil. Anda dapat mencoba pembayaran baru.',
    fr: 'Le prestataire a refusé : rien n’a été prélevé. Vous pouvez tenter un nouveau paiement.',
  },
  'payStatus.help.cancel_requested': {
    en: 'Cancellation sent. Not certain until the provider confirms it.',
    id: 'Pembatalan dikirim. Belum pasti sampai penyedia mengonfirmasi.',
    fr: 'Annulation envoyée. Rien n’est sûr avant la confirmation du prestataire.',
  },
  'payStatus.help.cancelled': {
    en: 'The provider confirmed the cancellation: no money was taken.',
    id: 'Penyedia mengonfirmasi pembatalan: tidak ada uang yang diambil.',
    fr: 'Le prestataire a confirmé l’annulation : rien n’a été prélevé.',
  },
  'payStatus.help.expired': {
    en: 'The request expired at the provider: no money was taken.',
    id: 'Permintaan kedaluwarsa di penyedia: tidak ada uang yang diambil.',
    fr: 'La demande a expiré chez le prestataire : rien n’a été prélevé.',
  },
  'payStatus.help.outcome_unknown': {
    en: 'The answer was lost. Do not charge again: check the status first, the money may already be taken.',
    id: 'Jawabannya hilang. Jangan tagih lagi: cek statusnya dulu, uangnya mungkin sudah diambil.',
    fr: 'La réponse s’est perdue. N’encaissez pas une seconde fois : vérifiez d’abord le statut, l’argent est peut-être déjà prélevé.',
  },

  // Money confirmed without a matching sale
  'payStatus.chip': {
    en: { one: '{count} payment to reconcile', other: '{count} payments to reconcile' },
    id: '{count} pembayaran perlu dicocokkan',
    fr: { one: '{count} paiement à rapprocher', other: '{count} paiements à rapprocher' },
  },
  'payStatus.chipShort': { en: '⚠ {count} pay', id: '⚠ {count} perlu dicek', fr: '⚠ {count} à vérifier' },
  'payStatus.exceptions': {
    en: 'Payments to reconcile',
    id: 'Pembayaran yang perlu dicocokkan',
    fr: 'Paiements à rapprocher',
  },
  'payStatus.exceptionsHelp': {
    en: 'Money the provider confirmed without a matching sale',
    id: 'Uang yang dikonfirmasi penyedia tanpa penjualan yang cocok',
    fr: 'Argent confirmé par le prestataire sans vente correspondante',
  },
  'payStatus.exceptionsMixed': {
    en: 'Money that came, and that no sale counts',
    id: 'Uang yang sudah masuk, tetapi belum tercatat di penjualan mana pun',
    fr: 'Argent reçu qu’aucune vente ne compte',
  },
  'payStatus.noExceptions': {
    en: 'No payment to reconcile.',
    id: 'Tidak ada pembayaran yang perlu dicocokkan.',
    fr: 'Aucun paiement à rapprocher.',
  },
  'payStatus.exception': { en: 'To reconcile: {code}', id: 'Perlu dicocokkan: {code}', fr: 'À rapprocher : {code}' },
  'payBack.share': {
    en: 'Guests have paid {amount} more than is due. It goes back in cash once you confirm.',
    id: 'Tamu sudah membayar {amount} lebih dari yang harus dibayar. Kelebihannya dikembalikan tunai setelah Anda konfirmasi.',
    fr: 'Les clients ont payé {amount} de trop. Ce montant est rendu en espèces dès que vous validez.',
  },
  'payBack.paidTwice': {
    en: 'Paid more than the bill',
    id: 'Dibayar lebih dari tagihan',
    fr: 'Payé plus que l’addition',
  },
  'payBack.sendIt': {
    en: '{amount} came by {method}, but this ticket was paid or closed already. Give it back to the guest.',
    id: '{amount} masuk lewat {method}, padahal pesanan ini sudah dibayar atau ditutup. Kembalikan uangnya ke tamu.',
    fr: '{amount} sont arrivés par {method}, mais ce ticket est déjà payé ou fermé. Rendez-les au client.',
  },
  'payBack.send': {
    en: 'Send {amount} back to the guest',
    id: 'Kembalikan {amount} ke tamu',
    fr: 'Renvoyer {amount} au client',
  },
  'payBack.cash': {
    en: 'Give {amount} back in cash',
    id: 'Kembalikan {amount} tunai',
    fr: 'Rendre {amount} en espèces',
  },
  'payBack.byManager': {
    en: '{amount} came by {method}, but this ticket was paid or closed already. Ask a manager to give it back, from “Payments to reconcile” at any till.',
    id: '{amount} masuk lewat {method}, padahal pesanan ini sudah dibayar atau ditutup. Manajer bisa mengembalikannya lewat “Pembayaran yang perlu dicocokkan” di kasir mana pun.',
    fr: '{amount} sont arrivés par {method}, mais ce ticket est déjà payé ou fermé. Un responsable les renvoie depuis « Paiements à rapprocher », sur n’importe quelle caisse.',
  },
  'payBack.managerSends': {
    en: 'A manager has to send {amount} back: let them sign in here and tap Charge.',
    id: 'Manajer harus mengembalikan {amount}: minta manajer masuk di kasir ini, lalu ketuk Bayar.',
    fr: 'Un responsable doit renvoyer {amount} : qu’il se connecte ici et touche Encaisser.',
  },
  'payBack.inCash': {
    en: '{amount} came by {method}, but this ticket was paid or closed already. Give it back in cash.',
    id: '{amount} masuk lewat {method}, padahal pesanan ini sudah dibayar atau ditutup. Kembalikan tunai.',
    fr: '{amount} sont arrivés par {method}, mais ce ticket est déjà payé ou fermé. Rendez-les en espèces.',
  },
  'payBack.notOwed': {
    en: 'This money went back already, or stands in another list by now. Hand out nothing here.',
    id: 'Uang ini sudah dikembalikan, atau sekarang ada di daftar lain. Jangan serahkan apa pun di sini.',
    fr: 'Cet argent a déjà été rendu, ou figure maintenant dans une autre liste. Ne rendez rien ici.',
  },
  'payBack.word': {
    en: '{name} says that it came: {what}. Look at the slip or the phone first.',
    id: 'Menurut {name}, uang ini sudah masuk: {what}. Cek dulu slip atau HP-nya.',
    fr: 'Selon {name}, cet argent est arrivé : {what}. Regardez d’abord le ticket ou le téléphone.',
  },
  'payBack.before': {
    en: '{amount} of it went out with the refused sale already.',
    id: '{amount} di antaranya sudah keluar bersama penjualan yang ditolak.',
    fr: 'Dont {amount} déjà rendus avec la vente refusée.',
  },
  'payBack.sent': {
    en: '{amount} goes back to the guest',
    id: '{amount} dikembalikan ke tamu',
    fr: '{amount} renvoyés au client',
  },
  'payBack.unsure': {
    en: 'The provider has not confirmed it yet. Try again in a moment.',
    id: 'Penyedia belum mengonfirmasi. Coba lagi sebentar lagi.',
    fr: 'Le prestataire n’a pas encore confirmé. Réessayez dans un instant.',
  },
  // The same table at another till
  'tableMoney.hasCome': {
    en: 'This order has just been paid at another till: {payments}.',
    id: 'Pesanan ini baru saja dibayar di kasir lain: {payments}.',
    fr: 'Cette commande vient d’être payée sur une autre caisse : {payments}.',
  },
  'tableMoney.use': {
    en: 'Use {amount} here',
    id: 'Pakai {amount} di sini',
    fr: 'Utiliser {amount} ici',
  },
  'tableMoney.isComing': {
    en: 'This order is being paid at another till: {payments}.',
    id: 'Pesanan ini sedang dibayar di kasir lain: {payments}.',
    fr: 'Cette commande est en cours de paiement sur une autre caisse : {payments}.',
  },
  'tableMoney.again': {
    en: 'Paid elsewhere. Confirm again only if its guests pay once more.',
    id: 'Sudah dibayar di kasir lain. Konfirmasi lagi hanya jika tamu membayar sekali lagi.',
    fr: 'Déjà payé ailleurs. Ne confirmez à nouveau que si ses clients paient encore.',
  },
  'tableMoney.againComing': {
    en: 'Being paid elsewhere. Confirm again only if that was given up.',
    id: 'Sedang dibayar di kasir lain. Konfirmasi lagi hanya jika itu dibatalkan.',
    fr: 'Paiement en cours ailleurs. Ne confirmez à nouveau que s’il est abandonné.',
  },

  // What to do with money that no receipt counts
  'payStatus.todo.atCounter': {
    en: 'The bill was paid another way, or cancelled. Give this back to the guest in cash.',
    id: 'Tagihannya sudah dibayar dengan cara lain, atau dibatalkan. Kembalikan uang ini ke tamu secara tunai.',
    fr: 'L’addition a été réglée autrement, ou annulée. Rendez cet argent au client en espèces.',
  },
  'payStatus.todo.manager': {
    en: 'No receipt counts this money. Ask a manager to give it back to the guest.',
    id: 'Uang ini belum masuk struk mana pun. Minta manajer mengembalikannya ke tamu.',
    fr: 'Aucun ticket ne compte cet argent. Demandez à un responsable de le rendre au client.',
  },
  'payStatus.todo.managerSettles': {
    en: 'This money matches no receipt. Ask a manager to settle it.',
    id: 'Uang ini tidak cocok dengan struk mana pun. Minta manajer menyelesaikannya.',
    fr: 'Cet argent ne correspond à aucun ticket. Demandez à un responsable de le régler.',
  },
  'payStatus.todo.SETTLED_OTHERWISE': {
    en: 'The bill was paid another way, or cancelled. Send this back to the guest.',
    id: 'Tagihannya sudah dibayar dengan cara lain, atau dibatalkan. Kembalikan uang ini ke tamu.',
    fr: 'L’addition a été réglée autrement, ou annulée. Renvoyez cet argent au client.',
  },
  'payStatus.todo.WITHOUT_SALE': {
    en: 'No sale counts it yet. Charge that order again: this money is there.',
    id: 'Belum masuk penjualan. Buka lagi pembayaran pesanan itu: uang ini sudah ada.',
    fr: 'Aucune vente ne le compte encore. Encaissez de nouveau cette commande : l’argent est là.',
  },
  'payStatus.todo.COMMAND_REFUSED_AFTER_PAYMENT': {
    en: 'Its sale was refused. Send that sale again, or send the money back.',
    id: 'Penjualannya ditolak. Kirim ulang penjualan itu, atau kembalikan uangnya.',
    fr: 'Sa vente a été refusée. Renvoyez la vente, ou rendez l’argent.',
  },
  'payStatus.todo.LATE_SUCCESS': {
    en: 'The guest paid after this payment was over. If the bill was paid another way, send it back.',
    id: 'Tamu membayar setelah pembayaran ini berakhir. Jika tagihan sudah dibayar dengan cara lain, kembalikan.',
    fr: 'Le client a payé après la fin de ce paiement. Si l’addition a été réglée autrement, renvoyez l’argent.',
  },
  'payStatus.todo.SUCCEEDED_AFTER_CANCEL_REQUEST': {
    en: 'The guest paid although it was cancelled. If the bill was paid another way, send it back.',
    id: 'Tamu tetap membayar meski sudah dibatalkan. Jika tagihan sudah dibayar dengan cara lain, kembalikan.',
    fr: 'Le client a payé malgré l’annulation. Si l’addition a été réglée autrement, renvoyez l’argent.',
  },
  'payStatus.todo.REFUND_WITHOUT_RECEIPT': {
    en: 'It went back to the guest. Refund its receipt here too, or note why not.',
    id: 'Uangnya sudah kembali ke tamu. Refund struknya di sini juga, atau catat alasannya.',
    fr: 'Cet argent est retourné au client. Remboursez aussi son ticket ici, ou notez pourquoi non.',
  },
  'payStatus.todo.ORPHAN_EVENT': {
    en: 'The guest paid this twice. Return one payment at the provider, then note it here.',
    id: 'Tamu membayar dua kali. Kembalikan satu pembayaran di penyedia, lalu catat di sini.',
    fr: 'Le client a payé deux fois. Rendez un paiement chez le prestataire, puis notez-le ici.',
  },
  'payStatus.todo.PROOF_MISMATCH': {
    en: 'The provider names another amount. Compare with its list, then note what is right.',
    id: 'Penyedia menyebut nominal lain. Cocokkan dengan daftarnya, lalu catat yang benar.',
    fr: 'Le prestataire indique un autre montant. Comparez avec sa liste, puis notez ce qui est juste.',
  },
  'payStatus.todo.CONFLICTING_EVIDENCE': {
    en: 'The provider first said yes, then no. Compare with its list, then note what is right.',
    id: 'Penyedia awalnya menyatakan berhasil, lalu gagal. Cocokkan dengan daftarnya, lalu catat yang benar.',
    fr: 'Le prestataire a dit oui, puis non. Comparez avec sa liste, puis notez ce qui est juste.',
  },
  'payStatus.todo.DUPLICATE_ALLOCATION': {
    en: 'More of this was booked or given back than had come. Compare the receipts and the drawer, then note what is right.',
    id: 'Yang dicatat atau dikembalikan lebih besar dari uang yang masuk. Cocokkan struk dan kas, lalu catat yang benar.',
    fr: 'On en a compté ou rendu plus qu’il n’en est arrivé. Comparez les tickets et la caisse, puis notez ce qui est juste.',
  },
  'payStatus.code.LATE_SUCCESS': { en: 'late confirmation', id: 'konfirmasi terlambat', fr: 'confirmation tardive' },
  'payStatus.code.CONFLICTING_EVIDENCE': {
    en: 'conflicting provider proofs',
    id: 'bukti penyedia bertentangan',
    fr: 'preuves contradictoires du prestataire',
  },
  'payStatus.code.SUCCEEDED_AFTER_CANCEL_REQUEST': {
    en: 'paid although cancellation was requested',
    id: 'terbayar meski pembatalan diminta',
    fr: 'payé malgré la demande d’annulation',
  },
  'payStatus.code.SETTLED_OTHERWISE': {
    en: 'ticket already settled another way',
    id: 'pesanan sudah dilunasi dengan cara lain',
    fr: 'ticket déjà réglé autrement',
  },
  'payStatus.code.PROOF_MISMATCH': {
    en: 'amount or merchant does not match',
    id: 'nominal atau merchant tidak cocok',
    fr: 'montant ou commerçant différent',
  },
  'payStatus.code.ORPHAN_EVENT': {
    en: 'event without a payment',
    id: 'pemberitahuan tanpa pembayaran',
    fr: 'notification sans paiement',
  },
  'payStatus.code.SETTLEMENT_MISMATCH': {
    en: 'settlement does not match',
    id: 'pencairan dana tidak cocok',
    fr: 'versement qui ne correspond pas',
  },
  'payStatus.code.COMMAND_REFUSED_AFTER_PAYMENT': {
    en: 'sale refused after the money was taken',
    id: 'penjualan ditolak setelah uang diambil',
    fr: 'vente refusée après le prélèvement',
  },
  'payStatus.code.REFUND_WITHOUT_RECEIPT': {
    en: 'sent back to the customer without a refund here',
    id: 'dikembalikan ke pelanggan tanpa refund di sini',
    fr: 'rendu au client sans remboursement ici',
  },
  'payStatus.code.WITHOUT_SALE': {
    en: 'no sale counts it yet',
    id: 'belum masuk penjualan',
    fr: 'aucune vente ne le compte encore',
  },
  'payStatus.code.DUPLICATE_ALLOCATION': {
    en: 'payment used twice',
    id: 'pembayaran dipakai dua kali',
    fr: 'paiement utilisé deux fois',
  },
  'payStatus.resolve': { en: 'Resolve', id: 'Selesaikan', fr: 'Résoudre' },
  'payStatus.resolution': { en: 'Resolution', id: 'Penyelesaian', fr: 'Résolution' },
  'payStatus.resolution.allocated': {
    en: 'Recorded on a sale',
    id: 'Dicatat pada penjualan',
    fr: 'Enregistré sur une vente',
  },
  'slips.compare': {
    en: 'Compare the slips before you give anything back: {there} {where}, {here} here.',
    id: 'Cocokkan slipnya dulu sebelum mengembalikan uang: {there} {where}, {here} di sini.',
    fr: 'Comparez les bordereaux avant de rendre quoi que ce soit : {there} {where}, {here} ici.',
  },
  'slips.bookedSince': {
    en: 'Another till has booked a slip for this table since: {there}. If it is this one, delete its number here, or untick it.',
    id: 'Kasir lain sudah mencatat slip untuk meja ini: {there}. Jika itu slip ini, hapus nomornya di sini, atau hapus centangnya.',
    fr: 'Une autre caisse a enregistré un bordereau pour cette table depuis : {there}. Si c’est celui-ci, effacez son numéro ici, ou décochez-le.',
  },
  'slips.areOne': {
    en: 'If they are one, tap “Taken again”.',
    id: 'Kalau slipnya sama, ketuk “Diterima lagi”.',
    fr: 'Si c’est le même, touchez « Encaissé à nouveau ».',
  },
  'slips.onlyRest': {
    en: 'If they are one, only {amount} go back.',
    id: 'Kalau slipnya sama, hanya {amount} yang dikembalikan.',
    fr: 'Si c’est le même, seuls {amount} sont à rendre.',
  },
  'slips.onReceipt': { en: 'on receipt {number}', id: 'di struk {number}', fr: 'sur le reçu {number}' },
  'slips.atTable': { en: 'at this table', id: 'di meja ini', fr: 'à cette table' },
  'slips.noNumber': { en: 'no number', id: 'tanpa nomor', fr: 'sans numéro' },
  'payStatus.paysTable': {
    en: '{payment} was paid for {table}',
    id: '{payment} dicatat sebagai pembayaran {table}',
    fr: '{payment} : payé pour {table}',
  },
  'payStatus.resolution.refunded': {
    en: 'Returned to the customer',
    id: 'Dikembalikan ke pelanggan',
    fr: 'Rendu au client',
  },
  'payStatus.resolution.written_off': { en: 'Written off', id: 'Dicatat sebagai kerugian', fr: 'Passé en perte' },
  'payStatus.resolution.dismissed': { en: 'Not real money', id: 'Bukan uang sungguhan', fr: 'Pas de l’argent réel' },
  'payStatus.note': { en: 'Note (required)', id: 'Catatan (wajib)', fr: 'Note (obligatoire)' },
  'payStatus.resolveSubmit': { en: 'Save resolution', id: 'Simpan penyelesaian', fr: 'Enregistrer la résolution' },

  // The proof of a payment, at the till and under a receipt
  'proof.title': { en: 'Payment proof', id: 'Bukti pembayaran', fr: 'Preuve de paiement' },
  'proof.photo': { en: 'Proof photo', id: 'Foto bukti', fr: 'Photo de la preuve' },
  'proof.photoAdd': { en: 'Add photo', id: 'Tambah foto', fr: 'Ajouter une photo' },
  'proof.camera': { en: 'Take a photo', id: 'Ambil foto', fr: 'Prendre une photo' },
  'proof.files': {
    en: 'Choose photo / screenshot',
    id: 'Pilih foto / tangkapan layar',
    fr: 'Choisir une photo / capture',
  },
  'proof.photoAlt': { en: 'Proof photo {n}', id: 'Foto bukti {n}', fr: 'Photo de preuve {n}' },
  'proof.photoMax': {
    en: 'A payment takes at most 3 photos at the till.',
    id: 'Satu pembayaran maksimal 3 foto di kasir.',
    fr: 'Un paiement accepte au plus 3 photos à la caisse.',
  },
  'proof.view': { en: 'View proof photo {n}', id: 'Lihat foto bukti {n}', fr: 'Voir la photo de preuve {n}' },
  'proof.remove': { en: 'Remove proof photo {n}', id: 'Hapus foto bukti {n}', fr: 'Retirer la photo de preuve {n}' },
  'proof.removeConfirm': {
    en: 'Remove this proof photo from the payment? The photo stays stored for the audit.',
    id: 'Hapus foto bukti ini dari pembayaran? Fotonya tetap disimpan untuk audit.',
    fr: 'Retirer cette photo de preuve du paiement ? La photo reste conservée pour l’audit.',
  },
  'proof.removeAction': { en: 'Remove', id: 'Hapus', fr: 'Retirer' },
  'proof.required': { en: 'Required', id: 'Wajib', fr: 'Obligatoire' },
  'proof.requiredBlock': {
    en: 'A proof photo is required for {method}. Add a photo to charge.',
    id: 'Foto bukti wajib untuk {method}. Tambahkan foto untuk membayar.',
    fr: 'Une photo de preuve est obligatoire pour {method}. Ajoutez une photo pour encaisser.',
  },
  'proof.missing': { en: 'No proof', id: 'Tanpa bukti', fr: 'Sans preuve' },
  'proof.pending': { en: 'Waiting to sync', id: 'Menunggu sinkronisasi', fr: 'En attente de synchro' },
  'proof.label': { en: 'Proof label', id: 'Label bukti', fr: 'Libellé de la preuve' },
  'proof.labelHint': {
    en: 'e.g. transfer number or sender name',
    id: 'mis. nomor transfer atau nama pengirim',
    fr: 'ex. numéro de virement ou nom de l’émetteur',
  },
  'proof.tags': { en: 'Tags', id: 'Tag', fr: 'Étiquettes' },
  'proof.edit': { en: 'Edit label', id: 'Ubah label', fr: 'Modifier le libellé' },
  'proof.editTitle': {
    en: 'Proof label and tags',
    id: 'Label dan tag bukti',
    fr: 'Libellé et étiquettes de la preuve',
  },
  'proof.saved': { en: 'Proof saved', id: 'Bukti disimpan', fr: 'Preuve enregistrée' },

  // Changing the customer of a sale
  'proof.customer': { en: 'Customer', id: 'Pelanggan', fr: 'Client' },
  'proof.walkIn': { en: 'No customer', id: 'Tanpa pelanggan', fr: 'Sans client' },
  'proof.changeCustomer': { en: 'Change customer', id: 'Ganti pelanggan', fr: 'Changer de client' },
  'proof.customerTitle': { en: 'Change customer', id: 'Ganti pelanggan', fr: 'Changer de client' },
  'proof.customerSearch': { en: 'Search customers', id: 'Cari pelanggan', fr: 'Rechercher un client' },
  'proof.customerLockedWhy': {
    en: 'This sale cannot change customer: it was paid on account, deposit or prepaid value, used points, was refunded or voided.',
    id: 'Pelanggan penjualan ini tidak dapat diganti: dibayar dengan akun, uang muka, atau nilai prabayar, memakai poin, di-refund, atau dibatalkan.',
    fr: 'Cette vente ne peut pas changer de client : elle a été payée sur compte, acompte ou valeur prépayée, a utilisé des points, ou a été remboursée ou annulée.',
  },
  'proof.customerDone': {
    en: 'Sale customer changed',
    id: 'Pelanggan penjualan diganti',
    fr: 'Client de la vente changé',
  },

  // Reviewing the payments
  'payrev.customer.title': { en: 'Payments', id: 'Pembayaran', fr: 'Paiements' },
  'payrev.filters': { en: 'Filters', id: 'Filter', fr: 'Filtres' },
  'payrev.method': { en: 'Method', id: 'Metode', fr: 'Mode' },
  'payrev.allMethods': { en: 'All methods', id: 'Semua metode', fr: 'Tous les modes' },
  'payrev.tag': { en: 'Tag', id: 'Tag', fr: 'Étiquette' },
  'payrev.allTags': { en: 'All tags', id: 'Semua tag', fr: 'Toutes les étiquettes' },
  'payrev.from': { en: 'From', id: 'Dari', fr: 'Du' },
  'payrev.to': { en: 'To', id: 'Sampai', fr: 'Au' },
  'payrev.search': {
    en: 'Search a note, receipt or tag',
    id: 'Cari catatan, struk, atau tag',
    fr: 'Rechercher une note, un reçu ou une étiquette',
  },
  'payrev.missing': { en: 'Without proof', id: 'Tanpa bukti', fr: 'Sans preuve' },
  'payrev.transfersMissing': {
    en: 'Transfers without proof: {count} · {amount}',
    id: 'Transfer tanpa bukti: {count} · {amount}',
    fr: 'Virements sans preuve : {count} · {amount}',
  },
  'payrev.totals': { en: 'Total by method', id: 'Total per metode', fr: 'Total par mode' },
  'payrev.count': {
    en: { one: '{count} payment', other: '{count} payments' },
    id: '{count} pembayaran',
    fr: { one: '{count} paiement', other: '{count} paiements' },
  },
  'payrev.list': { en: 'Payments ({count})', id: 'Pembayaran ({count})', fr: 'Paiements ({count})' },
  'payrev.none': { en: 'No payments yet', id: 'Belum ada pembayaran', fr: 'Aucun paiement pour le moment' },
  'payrev.empty': {
    en: 'No payment matches these filters.',
    id: 'Tidak ada pembayaran yang cocok dengan filter ini.',
    fr: 'Aucun paiement ne correspond à ces filtres.',
  },
  'payrev.missingChip': { en: 'Photo missing', id: 'Foto belum ada', fr: 'Photo manquante' },
  'payrev.photos': {
    en: { one: '{n} photo', other: '{n} photos' },
    id: '{n} foto',
    fr: { one: '{n} photo', other: '{n} photos' },
  },
  'payrev.refunded': { en: 'Refunded', id: 'Di-refund', fr: 'Remboursé' },
  'payrev.voided': { en: 'Voided', id: 'Dibatalkan', fr: 'Annulé' },
  'payrev.prev': { en: 'Previous', id: 'Sebelumnya', fr: 'Précédent' },
  'payrev.pageOf': { en: 'Page {page} of {pages}', id: 'Halaman {page} dari {pages}', fr: 'Page {page} sur {pages}' },
  'payrev.next': { en: 'Next', id: 'Berikutnya', fr: 'Suivant' },
  'payrev.export': { en: 'Export CSV', id: 'Ekspor CSV', fr: 'Exporter en CSV' },
  'payrev.historyLoading': {
    en: 'Loading older payments… The totals are provisional.',
    id: 'Memuat pembayaran lama… Totalnya masih sementara.',
    fr: 'Chargement des paiements plus anciens… Les totaux sont provisoires.',
  },
  'payrev.historyFailed': {
    en: 'Older payments could not be loaded. The totals cover the available history only.',
    id: 'Pembayaran lama tidak dapat dimuat. Total hanya mencakup riwayat yang tersedia.',
    fr: 'Les paiements plus anciens n’ont pas pu être chargés. Les totaux couvrent seulement l’historique disponible.',
  },
  'payrev.historyOffline': {
    en: 'Offline: the totals cover downloaded history only.',
    id: 'Offline: total hanya mencakup riwayat yang sudah diunduh.',
    fr: 'Hors ligne : les totaux couvrent seulement l’historique téléchargé.',
  },

  // What proof the shop asks for
  'payrev.settings.photo': { en: 'Photo of the proof', id: 'Foto bukti', fr: 'Photo de la preuve' },
  'payrev.settings.photoIntro': {
    en: 'A method switched on asks a photo of the proof at the till. A sale taken offline is kept and appears under “Without proof”.',
    id: 'Metode yang diaktifkan meminta foto bukti di kasir. Penjualan saat offline tetap disimpan dan muncul di “Tanpa bukti”.',
    fr: 'Un mode activé demande une photo de la preuve à la caisse. Une vente prise hors ligne est gardée et apparaît sous « Sans preuve ».',
  },
  'payrev.settings.photoHelp': {
    en: 'Photo of the proof required',
    id: 'Foto bukti wajib',
    fr: 'Photo de la preuve obligatoire',
  },
  'payrev.settings.tags': { en: 'Proof tags', id: 'Tag bukti', fr: 'Étiquettes de preuve' },
  'payrev.settings.tagsHelp': {
    en: 'Tags of this shop, to sort the proofs of the payments.',
    id: 'Tag toko ini, untuk memilah bukti pembayaran.',
    fr: 'Étiquettes de cette boutique, pour trier les preuves de paiement.',
  },
  'payrev.settings.tagsEmpty': { en: 'No tag yet.', id: 'Belum ada tag.', fr: 'Pas encore d’étiquette.' },
  'payrev.settings.tagAdd': { en: 'Add a tag', id: 'Tambah tag', fr: 'Ajouter une étiquette' },
  'payrev.settings.tagEdit': { en: 'Rename the tag', id: 'Ganti nama tag', fr: 'Renommer l’étiquette' },
  'payrev.settings.tagName': { en: 'Tag', id: 'Tag', fr: 'Étiquette' },
  'payrev.settings.tagEmpty': { en: 'Enter a name.', id: 'Isi nama.', fr: 'Saisis un nom.' },
  'payrev.settings.tagLong': {
    en: 'At most {max} characters.',
    id: 'Maksimal {max} karakter.',
    fr: '{max} caractères au maximum.',
  },
  'payrev.settings.tagDuplicate': {
    en: 'This tag already exists.',
    id: 'Tag ini sudah ada.',
    fr: 'Cette étiquette existe déjà.',
  },
  'payrev.settings.tagLimit': {
    en: 'At most {max} tags.',
    id: 'Maksimal {max} tag.',
    fr: '{max} étiquettes au maximum.',
  },
  'payrev.settings.examples': { en: 'Suggestions', id: 'Saran', fr: 'Suggestions' },
  'payrev.settings.examplesHelp': {
    en: 'Tick to add the tag to this shop; nothing is added by itself.',
    id: 'Centang untuk menambahkan tag ke toko ini; tidak ada yang ditambahkan otomatis.',
    fr: 'Coche pour ajouter l’étiquette à cette boutique ; rien ne s’ajoute tout seul.',
  },
  'payrev.example.transfer': { en: 'BCA transfer', id: 'Transfer BCA', fr: 'Virement BCA' },
  'payrev.example.edc': { en: 'EDC slip', id: 'Slip EDC', fr: 'Ticket TPE' },
  'payrev.example.check': { en: 'to check', id: 'perlu dicek', fr: 'à vérifier' },
  'payrev.example.verified': { en: 'verified', id: 'sudah dicek', fr: 'vérifié' },

  // In the list of what waits for the server
  'syncStatus.type.sale.paymentProof': { en: 'Payment proof', id: 'Bukti pembayaran', fr: 'Preuve de paiement' },
  'syncStatus.type.sale.setCustomer': { en: 'Customer of a sale', id: 'Pelanggan penjualan', fr: 'Client d’une vente' },
} satisfies TextRows
