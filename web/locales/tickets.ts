import type { TextRows } from '../../shared/core/texts.ts'

/** What is said about open tickets: saved, split, merged, sent to the kitchen, paid in shares. */
export const tickets = {
  // Saving the ticket on the till
  'ticket.holdTitle': { en: 'Save ticket', id: 'Simpan pesanan', fr: 'Mettre le ticket en attente' },
  'ticket.name': { en: 'Ticket name', id: 'Nama pesanan', fr: 'Nom du ticket' },
  'ticket.namePlaceholder': {
    en: 'Table 4, customer first name…',
    id: 'Meja 4, nama panggilan pelanggan…',
    fr: 'Table 4, prénom du client…',
  },
  'ticket.orFreeName': { en: 'Or another name', id: 'Atau nama lain', fr: 'Ou un autre nom' },
  'ticket.leave': { en: 'Leave {name}', id: 'Lepas {name}', fr: 'Quitter {name}' },
  'ticket.left': {
    en: '{name} stays as it was saved.',
    id: '{name} tetap seperti yang tersimpan.',
    fr: '{name} reste tel qu’il a été enregistré.',
  },
  'ticket.held': { en: 'Ticket saved.', id: 'Pesanan disimpan.', fr: 'Ticket mis en attente.' },
  'ticket.empty': {
    en: 'Add an item to the ticket.',
    id: 'Tambahkan produk ke pesanan.',
    fr: 'Ajoutez un article au ticket.',
  },
  'ticket.busy': {
    en: 'Save or clear the current ticket before opening another one.',
    id: 'Simpan atau kosongkan pesanan saat ini sebelum membuka yang lain.',
    fr: 'Mettez en attente ou videz le ticket en cours avant d’en ouvrir un autre.',
  },

  // Its options and discount
  'ticket.options': { en: 'Ticket options', id: 'Opsi pesanan', fr: 'Options du ticket' },
  'ticket.diningOption': { en: 'Order type', id: 'Jenis pesanan', fr: 'Type de commande' },
  'ticket.note': { en: 'Ticket note', id: 'Catatan pesanan', fr: 'Note du ticket' },
  'ticket.discountTitle': { en: 'Ticket discount', id: 'Diskon pesanan', fr: 'Remise sur le ticket' },
  'ticket.savedDiscounts': { en: 'Saved discounts', id: 'Diskon tersimpan', fr: 'Remises enregistrées' },
  'ticket.discountMax': {
    en: 'The discount cannot exceed 100%.',
    id: 'Diskon tidak boleh lebih dari 100%.',
    fr: 'La remise ne peut pas dépasser 100 %.',
  },

  // Changed on another till
  'ticket.conflictTitle': {
    en: 'Ticket changed on another till',
    id: 'Pesanan diubah di kasir lain',
    fr: 'Ticket modifié sur une autre caisse',
  },
  'ticket.conflictNotice': {
    en: '“{name}” changed since you opened it here (version {revision}, by {by} {at}). Your version overwrote nothing.',
    id: '“{name}” berubah sejak Anda buka di sini (versi {revision}, oleh {by} {at}). Versi Anda tidak menimpa apa pun.',
    fr: '« {name} » a changé depuis que vous l’avez ouvert ici (version {revision}, par {by} {at}). Votre version n’a rien écrasé.',
  },
  'ticket.conflictSomeone': { en: 'another till', id: 'kasir lain', fr: 'une autre caisse' },
  'ticket.conflictKeep': {
    en: 'Keep my lines as a new ticket',
    id: 'Simpan pesanan saya terpisah',
    fr: 'Garder mes lignes dans un nouveau ticket',
  },
  'ticket.conflictKeepHelp': {
    en: {
      one: '{count} line put on a separate ticket; the other version stays as it is.',
      other: '{count} lines put on a separate ticket; the other version stays as it is.',
    },
    id: '{count} macam dipindah ke pesanan terpisah; versi lainnya tetap apa adanya.',
    fr: {
      one: '{count} ligne mise sur un ticket à part ; l’autre version reste telle quelle.',
      other: '{count} lignes mises sur un ticket à part ; l’autre version reste telle quelle.',
    },
  },
  'ticket.conflictNewName': { en: '{name} (2)', id: '{name} (2)', fr: '{name} (2)' },
  'ticket.conflictKept': {
    en: 'Your lines are on a new ticket.',
    id: 'Yang Anda catat ada di pesanan baru.',
    fr: 'Vos lignes sont sur un nouveau ticket.',
  },
  'ticket.conflictReload': {
    en: 'Reload the current version',
    id: 'Pakai versi terbaru',
    fr: 'Recharger la version actuelle',
  },
  'ticket.conflictReloaded': {
    en: 'Current version reloaded.',
    id: 'Sekarang memakai versi terbaru.',
    fr: 'Version actuelle rechargée.',
  },

  // An order that was at hand, and is gone
  'ticket.closedElsewhere': {
    en: '{name} was paid or closed on another till.',
    id: '{name} sudah dibayar atau ditutup di kasir lain.',
    fr: '{name} a été payé ou fermé sur une autre caisse.',
  },
  'ticket.joined': {
    en: '{name} is part of {whole} by now.',
    id: '{name} sekarang sudah digabung ke {whole}.',
    fr: '{name} fait maintenant partie de {whole}.',
  },
  'ticket.orderedSince': {
    en: 'What was ordered since becomes an order of its own.',
    id: 'Yang dipesan setelahnya menjadi pesanan tersendiri.',
    fr: 'Ce qui a été commandé depuis devient une commande à part.',
  },

  // Splitting and merging
  'ticket.splitTitle': { en: 'Split ticket', id: 'Pisah pesanan', fr: 'Diviser le ticket' },
  'ticket.splitName': { en: 'New ticket name', id: 'Nama pesanan baru', fr: 'Nom du nouveau ticket' },
  'ticket.splitPick': {
    en: 'Pick how much moves to the new ticket',
    id: 'Pilih jumlah yang pindah ke pesanan baru',
    fr: 'Choisissez ce qui passe sur le nouveau ticket',
  },
  'ticket.splitOnTicket': { en: 'On the ticket: {count}', id: 'Di pesanan: {count}', fr: 'Sur le ticket : {count}' },
  'ticket.splitMin': {
    en: 'A ticket needs at least two lines to be split.',
    id: 'Pesanan harus punya minimal dua item untuk dipisah.',
    fr: 'Un ticket doit avoir au moins deux lignes pour être divisé.',
  },
  'ticket.splitSelect': {
    en: 'Select some of the lines, keeping at least one line on the original ticket.',
    id: 'Pilih yang pindah, dan sisakan minimal satu item di pesanan asal.',
    fr: 'Choisissez une partie des lignes, en gardant au moins une ligne sur le ticket d’origine.',
  },
  'ticket.split': { en: 'Ticket split.', id: 'Pesanan dipisah.', fr: 'Ticket divisé.' },
  'ticket.mergeTitle': { en: 'Merge tickets', id: 'Gabung pesanan', fr: 'Fusionner des tickets' },
  'ticket.mergeMin': {
    en: 'Select at least two tickets.',
    id: 'Pilih minimal dua pesanan.',
    fr: 'Choisissez au moins deux tickets.',
  },
  'ticket.mergeDiscount': {
    en: 'Remove ticket discounts before merging these tickets.',
    id: 'Hapus diskon pesanan sebelum menggabungkan pesanan ini.',
    fr: 'Retirez les remises des tickets avant de les fusionner.',
  },
  'ticket.mergeInto': {
    en: 'All dishes go to {name}.',
    id: 'Semua pesanan masuk ke {name}.',
    fr: 'Tous les plats passent sur {name}.',
  },
  'ticket.mergeFrees': {
    en: { one: '{names} becomes free.', other: '{names} become free.' },
    id: '{names} menjadi kosong.',
    fr: { one: '{names} se libère.', other: '{names} se libèrent.' },
  },
  'ticket.merged': { en: 'Tickets merged.', id: 'Pesanan digabung.', fr: 'Tickets fusionnés.' },

  // Shares paid while the ticket stays open
  'ticketPay.payPart': {
    en: 'Pay a share, keep the ticket open',
    id: 'Bayar sebagian, pesanan tetap terbuka',
    fr: 'Encaisser une part, garder le ticket ouvert',
  },
  'ticketPay.parts': { en: 'Shares already paid', id: 'Bagian yang sudah dibayar', fr: 'Parts déjà payées' },
  'ticketPay.summary': {
    en: 'Paid {paid} · {due} left',
    id: 'Dibayar {paid} · sisa {due}',
    fr: 'Payé {paid} · reste {due}',
  },
  'ticketPay.takeNone': {
    en: 'Take no money for it here.',
    id: 'Jangan terima uang lagi di sini.',
    fr: 'N’encaissez rien ici.',
  },
  'ticketPay.giveBack': {
    en: '{name}: its guests have paid {amount} too much. Give {amount} back in cash.',
    id: '{name}: tamunya sudah membayar {amount} terlalu banyak. Kembalikan {amount} tunai.',
    fr: '{name} : les clients ont payé {amount} de trop. Rendez {amount} en espèces.',
  },
  'ticketPay.left': {
    en: '{name}: {amount} still to pay',
    id: '{name}: masih {amount}',
    fr: '{name} : reste {amount} à payer',
  },
  'ticketPay.notCounted': {
    en: '{name}: this sale was refused and doesn’t count yet.',
    id: '{name}: penjualan ini ditolak dan belum tercatat.',
    fr: '{name} : cette vente a été refusée et ne compte pas encore.',
  },
  'ticketPay.saveFirst': {
    en: 'Save the ticket first, then take the share.',
    id: 'Simpan pesanan dulu, lalu terima pembayaran sebagian.',
    fr: 'Mettez d’abord le ticket en attente, puis encaissez la part.',
  },
  'ticket.valueIsPaidNow': {
    en: 'Gift cards and balances are paid at once: charge this order, or remove them before you save it.',
    id: 'Kartu hadiah dan saldo dibayar langsung: bayar pesanan ini, atau hapus dulu sebelum menyimpannya.',
    fr: 'Les cartes cadeaux et les soldes se paient tout de suite : encaissez la commande, ou retirez-les avant de l’enregistrer.',
  },
  'ticketPay.howMuch': {
    en: 'Enter what this guest pays, or split the bill.',
    id: 'Isi berapa yang dibayar tamu ini, atau bagi tagihannya.',
    fr: 'Saisissez ce que paie ce client, ou partagez l’addition.',
  },
  'ticketPay.paidAhead': {
    en: 'Deposits, balances and gift cards pay when the ticket is paid in full, not on a share.',
    id: 'Uang muka, saldo, dan kartu hadiah dipakai saat pesanan dibayar penuh, bukan per bagian.',
    fr: 'Les acomptes, les soldes et les cartes cadeaux servent quand le ticket est payé en entier, pas sur une part.',
  },
  'ticketPay.nothing': {
    en: 'Enter the amount of the share.',
    id: 'Isi nominal yang dibayar.',
    fr: 'Saisissez le montant de la part.',
  },
  'ticketPay.done': {
    en: 'Share taken: {amount}. The ticket stays open.',
    id: 'Diterima sebagian: {amount}. Pesanan tetap terbuka.',
    fr: 'Part encaissée : {amount}. Le ticket reste ouvert.',
  },
  'ticketPay.refund': { en: 'Give this share back', id: 'Kembalikan bagian ini', fr: 'Rendre cette part' },
  'ticketPay.neverCame': { en: 'It never came', id: 'Ternyata belum masuk', fr: 'Jamais arrivé' },
  'ticketPay.neverCameBody': {
    en: '{amount} by {method} was ticked by mistake? The table then owes it again, and nothing goes back to anybody.',
    id: '{amount} lewat {method} salah ditandai? Pesanan ini kembali menagihnya, dan tidak ada uang yang dikembalikan.',
    fr: '{amount} par {method} ont été cochés par erreur ? La table les doit de nouveau, et rien n’est rendu.',
  },
  'ticketPay.refunded': { en: 'Share given back', id: 'Bagian ini sudah dikembalikan', fr: 'Part rendue' },

  // The open tickets and the shop's places
  'tickets.configure': { en: 'Predefined tickets', id: 'Nama pesanan siap pakai', fr: 'Tickets prédéfinis' },
  'tickets.newSale': { en: 'New sale', id: 'Penjualan baru', fr: 'Nouvelle vente' },
  'tickets.merge': { en: 'Merge tickets', id: 'Gabung pesanan', fr: 'Fusionner des tickets' },
  'tickets.split': { en: 'Split', id: 'Pisah', fr: 'Diviser' },
  'tickets.resume': { en: 'Resume →', id: 'Lanjutkan →', fr: 'Reprendre →' },
  'tickets.delete': { en: 'Delete this ticket', id: 'Hapus pesanan ini', fr: 'Supprimer ce ticket' },
  'tickets.seat': { en: 'Seat at a table', id: 'Pilih meja', fr: 'Installer à une table' },
  'tickets.sendKitchen': { en: 'Send to kitchen', id: 'Kirim ke dapur', fr: 'Envoyer en cuisine' },
  'tickets.printKitchen': { en: 'Print for kitchen', id: 'Cetak untuk dapur', fr: 'Imprimer pour la cuisine' },
  'tickets.claimedBy': { en: 'Taken by {name}', id: 'Dipegang {name}', fr: 'Pris par {name}' },
  'tickets.groupCount': {
    en: { one: '{count} ticket', other: '{count} tickets' },
    id: '{count} pesanan',
    fr: { one: '{count} ticket', other: '{count} tickets' },
  },
  'tickets.empty': { en: 'No saved tickets', id: 'Belum ada pesanan tersimpan', fr: 'Aucun ticket en attente' },
  'tickets.emptyHint': {
    en: 'Saved orders will appear here.',
    id: 'Pesanan yang disimpan muncul di sini.',
    fr: 'Les tickets en attente apparaîtront ici.',
  },
  'tickets.places': { en: 'Tables and places', id: 'Meja dan tempat', fr: 'Tables et places' },
  'tickets.placesFree': {
    en: '{free} free of {total}',
    id: '{free} kosong dari {total}',
    fr: '{free} libres sur {total}',
  },
  'tickets.free': { en: 'Free', id: 'Kosong', fr: 'Libre' },
  'tickets.occupied': { en: 'Occupied', id: 'Terisi', fr: 'Occupé' },
  'tickets.placeStarted': {
    en: 'New order for {name}: save the ticket to keep the place.',
    id: 'Pesanan baru untuk {name}: simpan pesanan agar tempatnya terisi.',
    fr: 'Nouvelle commande pour {name} : mettez le ticket en attente pour garder la place.',
  },

  // Sending the ticket for preparation
  'kitchenSend.title': { en: 'Send for preparation', id: 'Kirim untuk disiapkan', fr: 'Envoyer en préparation' },
  'kitchenSend.station': { en: 'Preparation station', id: 'Stasiun persiapan', fr: 'Poste de préparation' },
  'kitchenSend.offline': {
    en: 'No connection since {time}: dishes may have been sent by others.',
    id: 'Tanpa koneksi sejak {time}: pesanan mungkin sudah dikirim orang lain.',
    fr: 'Pas de connexion depuis {time} : des plats ont peut-être été envoyés par d’autres.',
  },
  'kitchenSend.ranOut': {
    en: 'Sold out meanwhile: {items}. Ask the guests what they would like instead.',
    id: 'Sudah habis: {items}. Tanyakan gantinya ke tamu.',
    fr: 'Épuisé entre-temps : {items}. Demandez aux clients ce qu’ils veulent à la place.',
  },
  'kitchenSend.notice': {
    en: 'Quantities already sent to this station are not sent again. Changes arrive as additions or cancellations.',
    id: 'Jumlah yang sudah dikirim ke stasiun ini tidak dikirim lagi. Perubahan masuk sebagai tambahan atau pembatalan.',
    fr: 'Les quantités déjà envoyées à ce poste ne repartent pas. Les changements arrivent comme ajouts ou annulations.',
  },
  'kitchenSend.submit': { en: 'Send order', id: 'Kirim pesanan', fr: 'Envoyer la commande' },
  'kitchenSend.done': {
    en: 'Preparation order saved.',
    id: 'Bon dapur disimpan.',
    fr: 'Bon de préparation enregistré.',
  },
  'kitchenSend.printed': {
    en: 'Order sent to the printer.',
    id: 'Pesanan dikirim ke printer.',
    fr: 'Bon envoyé à l’imprimante.',
  },
  'kitchenSend.printFailed': {
    en: 'The order is saved but printing failed.',
    id: 'Pesanan tersimpan, tetapi gagal dicetak.',
    fr: 'Le bon est enregistré mais l’impression a échoué.',
  },
  'kitchenSend.notFound': {
    en: 'This open ticket cannot be found.',
    id: 'Pesanan terbuka ini tidak ditemukan.',
    fr: 'Ce ticket ouvert est introuvable.',
  },
  'kitchenSend.orderNotFound': {
    en: 'The preparation order cannot be found.',
    id: 'Bon dapur tidak ditemukan.',
    fr: 'Le bon de préparation est introuvable.',
  },

  // How the order is taken
  'orderType.title': { en: 'Order type', id: 'Jenis pesanan', fr: 'Type de commande' },
  'orderType.none': { en: 'Order type', id: 'Jenis pesanan', fr: 'Type de commande' },
  'orderType.change': { en: 'Change order type', id: 'Ubah jenis pesanan', fr: 'Changer le type de commande' },
  'orderType.previewTitle': { en: 'Change order type', id: 'Ubah jenis pesanan', fr: 'Changer le type de commande' },
  'orderType.previewBody': {
    en: 'Order type {name} changes the total:',
    id: 'Jenis pesanan {name} mengubah total:',
    fr: 'Le type de commande {name} change le total :',
  },
  'orderType.apply': { en: 'Apply', id: 'Terapkan', fr: 'Appliquer' },
  'orderType.kind.dine_in': { en: 'Dine in', id: 'Makan di tempat', fr: 'Sur place' },
  'orderType.kind.takeaway': { en: 'Takeaway', id: 'Bawa pulang', fr: 'À emporter' },
  'orderType.kind.delivery': { en: 'Delivery', id: 'Antar', fr: 'Livraison' },
  'orderType.kind.platform': {
    en: 'Platform order, settled on account',
    id: 'Pesanan platform, dilunasi lewat akun',
    fr: 'Commande de plateforme, réglée sur compte',
  },
  'orderType.externalRef': { en: '{name} order number', id: 'Nomor pesanan {name}', fr: 'Numéro de commande {name}' },
  'orderType.externalRefHint': {
    en: 'The number the platform shows for this order. Required.',
    id: 'Nomor yang ditampilkan platform untuk pesanan ini. Wajib.',
    fr: 'Le numéro que la plateforme affiche pour cette commande. Obligatoire.',
  },
  'orderType.default': {
    en: 'Default order type on this till',
    id: 'Jenis pesanan awal di kasir ini',
    fr: 'Type de commande par défaut sur cette caisse',
  },
  'orderType.defaultHelp': {
    en: 'Used for each new sale on this device. A platform type is always chosen on purpose.',
    id: 'Dipakai untuk tiap penjualan baru di perangkat ini. Jenis platform selalu dipilih sendiri.',
    fr: 'Utilisé pour chaque nouvelle vente sur cet appareil. Un type plateforme se choisit toujours exprès.',
  },
  'orderType.defaultNone': {
    en: 'None — follow the ticket',
    id: 'Tidak ada — ikuti pesanan',
    fr: 'Aucun — suivre le ticket',
  },
} satisfies TextRows
