import type { TextRows } from '../../shared/core/texts.ts'

/** What this device says of itself: its storage, sync, printers, relay, displays and versions. */
export const device = {
  // Storage on this device
  'storage.timeout': {
    en: 'The server is not responding. Your operations stay saved on this device.',
    id: 'Server tidak merespons. Data Anda tetap tersimpan di perangkat ini.',
    fr: 'Le serveur ne répond pas. Vos opérations restent enregistrées sur cet appareil.',
  },
  'storage.unknownAddress': {
    en: 'The shop’s server doesn’t know this address. Its owner starts it again with SHOP_URL={address}',
    id: 'Server toko belum mengenal alamat ini. Pemilik perlu menjalankannya ulang dengan SHOP_URL={address}',
    fr: 'Le serveur de la boutique ne connaît pas cette adresse. Son propriétaire le relance avec SHOP_URL={address}',
  },
  'storage.refused': {
    en: 'This browser keeps nothing of this page. Allow cookies and site data for it.',
    id: 'Browser ini tidak menyimpan apa pun dari halaman ini. Izinkan cookie dan data situs untuknya.',
    fr: 'Ce navigateur ne garde rien de cette page. Autorisez-lui les cookies et les données de site.',
  },
  'storage.saveFailed': {
    en: 'Saving on this device failed',
    id: 'Gagal menyimpan di perangkat ini',
    fr: 'Échec de l’enregistrement sur cet appareil',
  },
  'storage.saveAborted': { en: 'Save cancelled', id: 'Penyimpanan dibatalkan', fr: 'Enregistrement annulé' },
  'storage.unreadable': {
    en: 'Some data that only this device has can’t be read. Export a backup, which keeps everything as it is, then try again: the device opens with the rest.',
    id: 'Sebagian data yang hanya ada di perangkat ini tidak dapat dibaca. Ekspor cadangan, yang menyimpan semuanya apa adanya, lalu coba lagi: perangkat terbuka dengan sisanya.',
    fr: 'Une partie de ce que cet appareil est seul à détenir est illisible. Exportez une sauvegarde, qui garde tout tel quel, puis réessayez : l’appareil s’ouvre avec le reste.',
  },
  'storage.bridgeMissing': {
    en: 'Android function unavailable: {name}',
    id: 'Fungsi Android tidak tersedia: {name}',
    fr: 'Fonction Android indisponible : {name}',
  },

  // Sync with the shop server
  'sync.done': { en: 'Sync complete.', id: 'Sinkronisasi selesai.', fr: 'Synchronisation terminée.' },
  'sync.demoLocal': {
    en: 'Demo mode: data stays on this device.',
    id: 'Mode demo: data tetap di perangkat ini.',
    fr: 'Mode démo : les données restent sur cet appareil.',
  },
  'sync.noneAccepted': {
    en: 'The server confirmed no operation; they stay pending.',
    id: 'Server belum menerima data apa pun; semuanya tetap menunggu.',
    fr: 'Le serveur n’a confirmé aucune opération ; elles restent en attente.',
  },
  'sync.invalidCatalog': {
    en: 'The server returned an invalid catalog.',
    id: 'Server mengirim katalog yang tidak valid.',
    fr: 'Le serveur a renvoyé un catalogue invalide.',
  },
  'sync.conflicts': {
    en: {
      one: '{count} operation needs to be resolved. Local data is kept.',
      other: '{count} operations need to be resolved. Local data is kept.',
    },
    id: '{count} data perlu diselesaikan. Semuanya tetap tersimpan di perangkat ini.',
    fr: {
      one: '{count} opération est à résoudre. Les données locales sont gardées.',
      other: '{count} opérations sont à résoudre. Les données locales sont gardées.',
    },
  },
  'sync.rejectedCount': {
    en: { one: '{count} operation refused by the server', other: '{count} operations refused by the server' },
    id: '{count} data ditolak server',
    fr: { one: '{count} opération refusée par le serveur', other: '{count} opérations refusées par le serveur' },
  },
  'sync.missingCount': {
    en: { one: '{count} operation is missing on the server', other: '{count} operations are missing on the server' },
    id: '{count} data tidak ada di server',
    fr: { one: '{count} opération manque au serveur', other: '{count} opérations manquent au serveur' },
  },
  'sync.nextOrder': {
    en: '{tables}: paid at another till meanwhile. What was ordered here since stands there as a new order, still to be paid.',
    id: '{tables}: sudah dibayar di kasir lain. Yang dipesan di sini setelahnya menjadi pesanan baru, belum dibayar.',
    fr: '{tables} : payé à une autre caisse entre-temps. Ce qui a été commandé ici depuis y est une nouvelle commande, à payer.',
  },
  'sync.joinedOrder': {
    en: '{table} has joined {whole} meanwhile. What was ordered here since is on that bill.',
    id: '{table} sudah digabung ke {whole}. Yang dipesan di sini setelahnya masuk ke tagihan itu.',
    fr: '{table} a rejoint {whole} entre-temps. Ce qui a été commandé ici depuis est sur cette addition.',
  },
  'sync.prefixRenumbered': {
    en: {
      one: 'This till’s receipt prefix: {prefix}. {count} pending sale renumbered and sent again, nothing to do.',
      other: 'This till’s receipt prefix: {prefix}. {count} pending sales renumbered and sent again, nothing to do.',
    },
    id: 'Prefiks struk kasir ini: {prefix}. {count} penjualan tertunda diberi nomor baru dan dikirim lagi, Anda tidak perlu melakukan apa pun.',
    fr: {
      one: 'Préfixe des reçus de cette caisse : {prefix}. {count} vente en attente renumérotée et renvoyée, rien à faire.',
      other:
        'Préfixe des reçus de cette caisse : {prefix}. {count} ventes en attente renumérotées et renvoyées, rien à faire.',
    },
  },
  'sync.workspaceClosed': {
    en: 'This workspace was closed in another window. Nothing was saved.',
    id: 'Ruang kerja ini ditutup di jendela lain. Tidak ada yang disimpan.',
    fr: 'Cet espace a été fermé dans une autre fenêtre. Rien n’a été enregistré.',
  },
  'sync.workspaceWaits': {
    en: {
      one: '{count} operation of this device still waits for its server, so its workspace stays.',
      other: '{count} operations of this device still wait for their server, so its workspace stays.',
    },
    id: '{count} data perangkat ini masih menunggu servernya, jadi ruang kerjanya tetap ada.',
    fr: {
      one: '{count} opération de cet appareil attend encore son serveur : son espace de travail reste en place.',
      other: '{count} opérations de cet appareil attendent encore leur serveur : son espace de travail reste en place.',
    },
  },
  'sync.pricedElsewhere': {
    en: 'Only the till that made this sale knows what was paid. Give the money back there, or once the internet is back.',
    id: 'Jumlah yang dibayar hanya tercatat di perangkat kasir yang membuat penjualan ini. Kembalikan uangnya di sana, atau setelah internet pulih.',
    fr: 'Seule la caisse qui a fait cette vente sait ce qui a été payé. Rendez l’argent là-bas, ou dès qu’Internet est revenu.',
  },
  'sync.basketEnded': {
    en: 'This basket was sold or saved in another window.',
    id: 'Keranjang ini sudah dijual atau disimpan di jendela lain.',
    fr: 'Ce panier a été vendu ou enregistré dans une autre fenêtre.',
  },

  // Money taken by a sale that the server refused
  'money.taken': {
    en: 'Money taken: {amount} · {method}',
    id: 'Uang diterima: {amount} · {method}',
    fr: 'Argent encaissé : {amount} · {method}',
  },
  'money.toResolve': {
    en: 'To resolve: give the money back to the customer or take it again on the ticket.',
    id: 'Perlu diselesaikan: kembalikan uangnya ke pelanggan atau terima lagi di pesanan.',
    fr: 'À résoudre : rendez l’argent au client ou encaissez-le à nouveau sur le ticket.',
  },
  'money.returned': { en: 'Money given back', id: 'Uang dikembalikan', fr: 'Argent rendu' },
  'money.returnedOther': {
    en: 'Given back another way',
    id: 'Dikembalikan dengan cara lain',
    fr: 'Rendu autrement',
  },
  'money.repaid': { en: 'Taken again', id: 'Diterima lagi', fr: 'Encaissé à nouveau' },
  'money.sendReturned': {
    en: 'The money went back to the guest. Send this again only if they have paid again.',
    id: 'Uangnya sudah dikembalikan ke tamu. Kirim lagi hanya jika tamu sudah membayar lagi.',
    fr: 'L’argent a été rendu au client. Ne renvoyez ceci que s’il a payé à nouveau.',
  },
  'money.sendRepaid': {
    en: 'The money was taken again on another receipt. Send this again only if there is no such receipt, or it counts twice.',
    id: 'Uangnya sudah diterima lagi di struk lain. Kirim lagi hanya jika struk itu tidak ada, agar tidak tercatat dua kali.',
    fr: 'L’argent a été encaissé à nouveau sur un autre reçu. Ne renvoyez ceci que si ce reçu n’existe pas, sinon il compte deux fois.',
  },
  'money.sendBack': {
    en: 'What this refund took was made good since. Send this again only if the guest has the money after all, or it counts twice.',
    id: 'Uang refund ini sudah diganti. Kirim lagi hanya jika uangnya ternyata masih ada pada tamu, agar tidak tercatat dua kali.',
    fr: 'L’argent de ce remboursement a été remis en place. Ne renvoyez ceci que si le client l’a finalement gardé, sinon il compte deux fois.',
  },
  'money.sendEven': {
    en: 'The drawer was already put right by this amount. Send this again only if that was undone, or it counts twice.',
    id: 'Isi laci sudah disesuaikan sebesar jumlah ini. Kirim lagi hanya jika penyesuaian itu dibatalkan, agar tidak tercatat dua kali.',
    fr: 'Le tiroir a déjà été rectifié de ce montant. Ne renvoyez ceci que si c’est annulé, sinon il compte deux fois.',
  },
  'money.refused': {
    en: '{what}: refused by the shop. {amount} is still to be settled.',
    id: '{what}: ditolak toko. {amount} belum diselesaikan.',
    fr: '{what} : refusé par la boutique. {amount} restent à régler.',
  },
  'money.listed': {
    en: '{amount} · {method}: settled in the list of payments',
    id: '{amount} · {method}: diselesaikan di daftar pembayaran',
    fr: '{amount} · {method} : à régler dans la liste des paiements',
  },
  'money.paidTwice': {
    en: '{table} was already paid or closed at another till. Give {amount} back · {method}',
    id: '{table} sudah dibayar atau ditutup di kasir lain. Kembalikan {amount} · {method}',
    fr: '{table} : déjà encaissé ou fermé à une autre caisse. Rendez {amount} · {method}',
  },
  'money.compareSlips': {
    en: '{table} was already paid at another till. Compare the slips before you give {amount} back · {method}',
    id: '{table} sudah dibayar di kasir lain. Cocokkan slipnya dulu sebelum mengembalikan {amount} · {method}',
    fr: '{table} : déjà encaissé à une autre caisse. Comparez les bordereaux avant de rendre {amount} · {method}',
  },
  'money.aboveBill': {
    en: '{table} has paid {amount} more than its bill. Give it back.',
    id: '{table} membayar {amount} lebih dari tagihannya. Kembalikan kelebihannya.',
    fr: '{table} a payé {amount} de plus que l’addition. Rendez-les.',
  },
  'money.severalRefused': {
    en: '{count} payments refused by the shop: {amount} is still to be settled.',
    id: '{count} pembayaran ditolak toko: {amount} belum diselesaikan.',
    fr: '{count} paiements refusés par la boutique : {amount} restent à régler.',
  },
  'money.given': {
    en: 'Money given back: {amount} · {method}',
    id: 'Uang yang dikembalikan: {amount} · {method}',
    fr: 'Argent rendu : {amount} · {method}',
  },
  'money.givenHelp': {
    en: 'No receipt counts this refund. If it was paid in cash, the drawer is short by it.',
    id: 'Refund ini tidak tercatat di struk mana pun. Bila dibayar tunai, uang di laci kurang sebesar itu.',
    fr: 'Aucun reçu ne compte ce remboursement. S’il a été payé en espèces, il manque dans le tiroir.',
  },
  'money.back': { en: 'Nothing is missing any more', id: 'Tidak ada yang kurang lagi', fr: 'Il ne manque plus rien' },
  'money.moved': {
    en: 'Not in the expected amounts: cash {cash}',
    id: 'Tidak termasuk jumlah seharusnya: tunai {cash}',
    fr: 'Hors des montants attendus : espèces {cash}',
  },
  'money.movedHelp': {
    en: 'Send it again, or put the drawer right by this amount.',
    id: 'Kirim lagi, atau sesuaikan isi laci sebesar jumlah ini.',
    fr: 'Renvoyez-le, ou rectifiez le tiroir de ce montant.',
  },
  'money.even': {
    en: 'The drawer is right again',
    id: 'Isi laci sudah sesuai lagi',
    fr: 'Le tiroir est de nouveau juste',
  },
  'money.resolvedEven': {
    en: 'Resolved: the drawer is right again · {time}',
    id: 'Selesai: isi laci sudah sesuai lagi · {time}',
    fr: 'Résolu : le tiroir est de nouveau juste · {time}',
  },
  'money.resolvedBack': {
    en: 'Resolved: nothing is missing any more · {time}',
    id: 'Selesai: tidak ada yang kurang lagi · {time}',
    fr: 'Résolu : il ne manque plus rien · {time}',
  },
  'money.resolvedReturned': {
    en: 'Resolved: money given back · {time}',
    id: 'Selesai: uang dikembalikan · {time}',
    fr: 'Résolu : argent rendu · {time}',
  },
  'money.resolvedRepaid': {
    en: 'Resolved: taken again · {time}',
    id: 'Selesai: diterima lagi · {time}',
    fr: 'Résolu : encaissé à nouveau · {time}',
  },

  // Prints to check: the page, its chip and its sections
  'hw.chip': {
    en: { one: '{count} print to check', other: '{count} prints to check' },
    id: '{count} cetakan perlu dicek',
    fr: { one: '{count} impression à vérifier', other: '{count} impressions à vérifier' },
  },
  'hw.chipShort': {
    en: { one: '⚠ {count} print', other: '⚠ {count} prints' },
    id: '⚠ {count} cetakan',
    fr: '⚠ {count} impr.',
  },
  'hw.browser': {
    en: 'Browser: printing goes through the system dialog, with no paper-out state.',
    id: 'Browser: pencetakan lewat dialog sistem, tanpa kepastian kertas keluar.',
    fr: 'Navigateur : l’impression passe par la fenêtre du système, sans confirmation de la sortie du papier.',
  },
  'hw.noBridge': {
    en: 'This device has no print bridge: use the browser print.',
    id: 'Perangkat ini tidak punya layanan cetak: gunakan pencetakan browser.',
    fr: 'Cet appareil n’a pas de service d’impression : utilisez l’impression du navigateur.',
  },
  'hw.empty': {
    en: 'Nothing to check: every print went through or is in progress.',
    id: 'Tidak ada yang perlu dicek: semua cetakan sudah keluar atau sedang diproses.',
    fr: 'Rien à vérifier : toutes les impressions sont passées ou en cours.',
  },
  'hw.sectionCheck': { en: 'To check', id: 'Perlu dicek', fr: 'À vérifier' },
  'hw.sectionBusy': { en: 'In progress', id: 'Sedang diproses', fr: 'En cours' },
  'hw.sectionSent': {
    en: 'Sent, paper not confirmed',
    id: 'Terkirim, kertas belum dipastikan',
    fr: 'Envoyées, papier non confirmé',
  },
  'hw.sectionReceipt': { en: 'Receipt', id: 'Struk', fr: 'Reçu' },
  'hw.textOnly': {
    en: 'Receipt as text only, logo off',
    id: 'Struk teks saja, tanpa logo',
    fr: 'Reçu en texte seul, sans logo',
  },
  'hw.textOnlyHelp': {
    en: 'Prints faster, and helps a printer that garbles the logo. This device only.',
    id: 'Mencetak lebih cepat, dan membantu printer yang mengacaukan logo. Hanya di perangkat ini.',
    fr: 'Imprime plus vite et aide une imprimante qui déforme le logo. Cet appareil seulement.',
  },
  'hw.sectionProfiles': {
    en: 'Printers of this device',
    id: 'Printer perangkat ini',
    fr: 'Imprimantes de cet appareil',
  },
  'hw.profile.transport': { en: 'Link {transport}', id: 'Koneksi {transport}', fr: 'Liaison {transport}' },
  'hw.profile.declared': {
    en: 'capabilities declared, not measured',
    id: 'menurut data printer, belum diuji',
    fr: 'capacités déclarées, non mesurées',
  },
  'hw.profilesNote': {
    en: 'Setting of this device only, not shared with other tills.',
    id: 'Hanya berlaku di perangkat ini, tidak dibagikan ke kasir lain.',
    fr: 'Réglage de cet appareil seulement, non partagé avec les autres caisses.',
  },

  // One print: what it is and where it goes
  'hw.kind.receipt': { en: 'Receipt', id: 'Struk', fr: 'Reçu' },
  'hw.kind.bill': { en: 'Bill', id: 'Tagihan', fr: 'Addition' },
  'hw.kind.kitchen': { en: 'Kitchen ticket', id: 'Bon dapur', fr: 'Bon de cuisine' },
  'hw.kind.zreport': { en: 'Z report', id: 'Laporan Z', fr: 'Rapport Z' },
  'hw.kind.label': { en: 'Labels', id: 'Label', fr: 'Étiquettes' },
  'hw.kind.test': { en: 'Test print', id: 'Tes cetak', fr: 'Test d’impression' },
  'hw.kind.drawer': { en: 'Drawer opening', id: 'Pembukaan laci', fr: 'Ouverture du tiroir' },
  'hw.kind.other': { en: 'Document', id: 'Dokumen', fr: 'Document' },
  'hw.label.receipt': { en: 'Receipt no. {number}', id: 'Struk no. {number}', fr: 'Reçu n° {number}' },
  'hw.label.kitchen': { en: '{station} ticket · {name}', id: 'Bon {station} · {name}', fr: 'Bon {station} · {name}' },
  'hw.label.labels': { en: 'Labels ({count})', id: 'Label ({count})', fr: 'Étiquettes ({count})' },
  'hw.dest.kitchen': { en: 'Kitchen', id: 'Dapur', fr: 'Cuisine' },
  'hw.dest.bar': { en: 'Bar', id: 'Bar', fr: 'Bar' },
  'hw.dest.cashier': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'hw.dest.default': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'hw.row.profile': { en: 'Profile {name}', id: 'Profil {name}', fr: 'Profil {name}' },
  'hw.row.attempt': { en: 'Attempt {count}', id: 'Percobaan {count}', fr: 'Essai {count}' },
  'hw.row.copy': { en: 'Copy {n}', id: 'Salinan {n}', fr: 'Copie {n}' },

  // One print: how far it got, and what that means
  'hw.state.not_registered': { en: 'Not registered', id: 'Belum terdaftar', fr: 'Non enregistrée' },
  'hw.hint.not_registered': {
    en: 'Not yet received by this device’s print queue.',
    id: 'Belum diterima antrean cetak perangkat ini.',
    fr: 'Pas encore reçue par la file d’impression de cet appareil.',
  },
  'hw.state.queued': { en: 'Queued', id: 'Dalam antrean', fr: 'En file' },
  'hw.hint.queued': {
    en: 'In the printer queue.',
    id: 'Dalam antrean printer.',
    fr: 'Dans la file de l’imprimante.',
  },
  'hw.state.sending': { en: 'Sending', id: 'Mengirim', fr: 'Envoi' },
  'hw.hint.sending': {
    en: 'Transmission in progress.',
    id: 'Sedang dikirim ke printer.',
    fr: 'Transmission en cours.',
  },
  'hw.state.waiting_permission': { en: 'Permission needed', id: 'Perlu izin', fr: 'Autorisation requise' },
  'hw.hint.waiting_permission': {
    en: 'Android permission needed: the same print resumes once granted.',
    id: 'Perlu izin Android: cetakan yang sama dilanjutkan setelah izin diberikan.',
    fr: 'Autorisation Android requise : la même impression reprend une fois accordée.',
  },
  'hw.state.failed_before_send': {
    en: 'Failed before sending',
    id: 'Gagal sebelum dikirim',
    fr: 'Échec avant l’envoi',
  },
  'hw.hint.failed_before_send': {
    en: 'Nothing was sent: retrying creates no duplicate.',
    id: 'Belum ada yang dikirim: mencoba lagi tidak membuat cetakan ganda.',
    fr: 'Rien n’a été envoyé : réessayer ne crée pas de doublon.',
  },
  'hw.state.outcome_unknown': { en: 'Outcome unknown', id: 'Hasil belum diketahui', fr: 'Issue inconnue' },
  'hw.hint.outcome_unknown': {
    en: 'Check the paper before any reprint.',
    id: 'Periksa kertasnya sebelum mencetak ulang.',
    fr: 'Vérifiez le papier avant de réimprimer.',
  },
  'hw.state.sent_unconfirmed': {
    en: 'Sent, not confirmed',
    id: 'Terkirim, belum dipastikan',
    fr: 'Envoyée, non confirmée',
  },
  'hw.hint.sent_unconfirmed': {
    en: 'Bytes sent, paper output not shown.',
    id: 'Data terkirim, kertas keluar belum dipastikan.',
    fr: 'Données envoyées, sortie du papier non confirmée.',
  },
  'hw.state.confirmed_by_device': {
    en: 'Confirmed by the device',
    id: 'Dikonfirmasi perangkat',
    fr: 'Confirmée par l’appareil',
  },
  'hw.hint.confirmed_by_device': {
    en: 'Confirmed by the printer.',
    id: 'Dikonfirmasi printer.',
    fr: 'Confirmée par l’imprimante.',
  },
  'hw.state.cancelled': { en: 'Cancelled', id: 'Dibatalkan', fr: 'Annulée' },
  'hw.hint.cancelled': { en: 'Cancelled.', id: 'Dibatalkan.', fr: 'Annulée.' },

  // One print: what the operator decides
  'hw.action.resend': { en: 'Send again', id: 'Kirim lagi', fr: 'Renvoyer' },
  'hw.action.discard': { en: 'Discard', id: 'Buang', fr: 'Abandonner' },
  'hw.action.retry': { en: 'Retry', id: 'Coba lagi', fr: 'Réessayer' },
  'hw.action.cancel': { en: 'Cancel', id: 'Batal', fr: 'Annuler' },
  'hw.action.markDone': { en: 'Paper came out', id: 'Kertas sudah keluar', fr: 'Papier sorti' },
  'hw.action.reprint': { en: 'Reprint (copy)', id: 'Cetak ulang (salinan)', fr: 'Réimprimer (copie)' },
  'hw.toast.queued': {
    en: 'Sent to the print queue. State: Prints to check.',
    id: 'Masuk antrean cetak. Lihat hasilnya di “Cetakan perlu dicek”.',
    fr: 'Envoyé à la file d’impression. À suivre dans « Impressions à vérifier ».',
  },
  'hw.toast.resolved': { en: 'Decision saved.', id: 'Keputusan disimpan.', fr: 'Décision enregistrée.' },

  // Why a print failed
  'hw.cause.CONNECT_FAILED': {
    en: 'Printer unreachable: check the address, cable or network. Nothing was printed.',
    id: 'Printer tidak dapat dihubungi: periksa alamat, kabel, atau jaringan. Tidak ada yang tercetak.',
    fr: 'Imprimante injoignable : vérifiez l’adresse, le câble ou le réseau. Rien n’a été imprimé.',
  },
  'hw.cause.NOT_CONFIGURED': {
    en: 'No printer configured on this device (Settings › Printers).',
    id: 'Belum ada printer yang diatur di perangkat ini (Pengaturan › Printer).',
    fr: 'Aucune imprimante configurée sur cet appareil (Réglages › Imprimantes).',
  },
  'hw.cause.PAPER_OUT': {
    en: 'Out of paper. Load a new roll, then retry.',
    id: 'Kertas habis. Pasang gulungan baru, lalu coba lagi.',
    fr: 'Plus de papier. Mettez un nouveau rouleau, puis réessayez.',
  },
  'hw.cause.RENDER_FAILED': {
    en: 'The document could not be laid out for this printer.',
    id: 'Dokumen tidak dapat disusun untuk printer ini.',
    fr: 'Le document n’a pas pu être mis en page pour cette imprimante.',
  },
  'hw.cause.SDK_MISSING': {
    en: 'Built-in printer not supported in this version: no data sent.',
    id: 'Printer bawaan belum didukung di versi ini: tidak ada data yang dikirim.',
    fr: 'Imprimante intégrée non prise en charge par cette version : aucune donnée envoyée.',
  },
  'hw.cause.PERMISSION_REQUIRED': {
    en: 'Android permission required to use the printer.',
    id: 'Perlu izin Android untuk memakai printer.',
    fr: 'Autorisation Android requise pour utiliser l’imprimante.',
  },
  'hw.cause.PERMISSION_DENIED': {
    en: 'Permission refused: the request is kept, grant access then retry.',
    id: 'Izin ditolak: permintaan tetap disimpan, beri akses lalu coba lagi.',
    fr: 'Autorisation refusée : la demande est gardée, accordez l’accès puis réessayez.',
  },
  'hw.cause.TRANSPORT_INTERRUPTED': {
    en: 'Link lost while sending: the ticket may be incomplete.',
    id: 'Koneksi terputus saat mengirim: cetakan mungkin tidak lengkap.',
    fr: 'Liaison perdue pendant l’envoi : le ticket est peut-être incomplet.',
  },
  'hw.cause.PROCESS_RESTARTED': {
    en: 'The app restarted while sending: check the paper before reprinting.',
    id: 'Aplikasi dimulai ulang saat mengirim: periksa kertasnya sebelum mencetak ulang.',
    fr: 'L’application a redémarré pendant l’envoi : vérifiez le papier avant de réimprimer.',
  },
  'hw.cause.UNSUPPORTED': {
    en: 'This operation is not possible with this printer type.',
    id: 'Ini tidak dapat dilakukan dengan jenis printer ini.',
    fr: 'Cette opération n’est pas possible avec ce type d’imprimante.',
  },
  'hw.cause.NO_WINDOW': {
    en: 'System printing needs an open Android window.',
    id: 'Pencetakan sistem memerlukan jendela Android yang terbuka.',
    fr: 'L’impression système a besoin d’une fenêtre Android ouverte.',
  },
  'hw.cause.PROFILE_UNKNOWN': {
    en: 'No printer profile on this device: set the printer up in Settings.',
    id: 'Tidak ada profil printer di perangkat ini: atur printer di Pengaturan.',
    fr: 'Aucun profil d’imprimante sur cet appareil : configurez l’imprimante dans les Réglages.',
  },
  'hw.cause.REQUEST_CONFLICT': {
    en: 'Same request, other content: refused to avoid a duplicate.',
    id: 'Permintaan sama, isi berbeda: ditolak agar tidak tercetak ganda.',
    fr: 'Même demande, autre contenu : refusée pour éviter un doublon.',
  },
  'hw.cause.REQUEST_INVALID': {
    en: 'Invalid print request.',
    id: 'Permintaan cetak tidak valid.',
    fr: 'Demande d’impression invalide.',
  },
  'hw.cause.PAYLOAD_TOO_LARGE': {
    en: 'Document too large for the print queue.',
    id: 'Dokumen terlalu besar untuk antrean cetak.',
    fr: 'Document trop lourd pour la file d’impression.',
  },
  'hw.cause.BRIDGE_UNAVAILABLE': {
    en: 'Print bridge unavailable.',
    id: 'Layanan cetak tidak tersedia.',
    fr: 'Service d’impression indisponible.',
  },
  'hw.cause.SYSTEM_DIALOG_CANCELLED': {
    en: 'System print dialog cancelled: nothing was printed.',
    id: 'Dialog cetak sistem dibatalkan: tidak ada yang tercetak.',
    fr: 'Fenêtre d’impression du système annulée : rien n’a été imprimé.',
  },
  'hw.cause.SYSTEM_DIALOG': {
    en: 'Android print dialog opened: paper output not shown. If it was cancelled, reprint.',
    id: 'Dialog cetak Android dibuka: kertas keluar belum dipastikan. Jika dibatalkan, cetak ulang.',
    fr: 'Fenêtre d’impression Android ouverte : sortie du papier non confirmée. Si elle a été annulée, réimprimez.',
  },
  'hw.cause.SENT_UNCONFIRMED': {
    en: 'Bytes sent to the printer, paper output not shown.',
    id: 'Data terkirim ke printer, kertas keluar belum dipastikan.',
    fr: 'Données envoyées à l’imprimante, sortie du papier non confirmée.',
  },
  'hw.cause.UNKNOWN': {
    en: 'Cause not specified.',
    id: 'Penyebab tidak disebutkan.',
    fr: 'Cause non précisée.',
  },

  // Local relay between the tills of a shop
  'relay.title': { en: 'Local relay', id: 'Kasir penghubung', fr: 'Relais local' },
  'relay.mode.relay': { en: 'Local relay', id: 'Kasir penghubung', fr: 'Relais local' },
  'relay.mode.cloud': { en: 'Cloud', id: 'Cloud', fr: 'Cloud' },
  'relay.mode.alone': { en: 'Alone', id: 'Sendiri', fr: 'Seule' },
  'relay.mode.off': { en: 'Off', id: 'Nonaktif', fr: 'Désactivé' },
  'relay.help.relay': {
    en: "The shop's tills talk over the local network, even without Internet.",
    id: 'Kasir di toko ini saling terhubung lewat jaringan lokal, juga tanpa internet.',
    fr: 'Les caisses de la boutique communiquent par le réseau local, même sans Internet.',
  },
  'relay.help.cloud': {
    en: 'Server reachable, local relay unreachable: the server is the authority.',
    id: 'Server dapat dihubungi, kasir penghubung tidak: data di server yang berlaku.',
    fr: 'Serveur joignable, relais local injoignable : c’est le serveur qui décide.',
  },
  'relay.help.alone': {
    en: 'Neither server nor local relay: your tables only; changes to a shared table stay drafts.',
    id: 'Tanpa server dan kasir penghubung: hanya meja Anda; perubahan pada meja bersama tetap menjadi draf.',
    fr: 'Ni serveur ni relais local : vos tables seulement ; les changements d’une table partagée restent des brouillons.',
  },
  'relay.help.off': {
    en: 'No till of this shop is designated as local relay.',
    id: 'Belum ada kasir di toko ini yang ditunjuk sebagai kasir penghubung.',
    fr: 'Aucune caisse de cette boutique n’est désignée comme relais local.',
  },
  'relay.hub': { en: 'Designated relay till', id: 'Kasir penghubung', fr: 'Caisse relais désignée' },
  'relay.hubThis': { en: 'This till', id: 'Kasir ini', fr: 'Cette caisse' },
  'relay.hubNone': { en: 'None', id: 'Tidak ada', fr: 'Aucune' },
  'relay.sequence': {
    en: 'Last relayed command',
    id: 'Data terakhir lewat kasir penghubung',
    fr: 'Dernière commande relayée',
  },
  'relay.devices': { en: 'Connected devices', id: 'Perangkat terhubung', fr: 'Appareils connectés' },
  'relay.designate': {
    en: 'Designate this till as local relay',
    id: 'Jadikan kasir ini kasir penghubung',
    fr: 'Désigner cette caisse comme relais local',
  },
  'relay.designateHelp': {
    en: 'One fixed, plugged-in till on the staff network. No automatic failover.',
    id: 'Satu perangkat kasir yang tidak dipindah-pindah, selalu tersambung ke listrik dan jaringan staf. Tidak ada pengganti otomatis.',
    fr: 'Une seule caisse fixe, branchée, sur le réseau du personnel. Pas de relève automatique.',
  },
  'relay.undesignate': {
    en: 'Remove the local relay designation',
    id: 'Berhenti menjadi kasir penghubung',
    fr: 'Retirer la désignation de relais local',
  },

  // Customer display, on the till
  'display.title': { en: 'Customer display', id: 'Layar pelanggan', fr: 'Écran client' },
  'display.help': {
    en: 'Another phone or tablet shows the customer the basket, the amount to pay and the QRIS code.',
    id: 'HP atau tablet lain menampilkan keranjang, jumlah yang harus dibayar, dan kode QRIS kepada pelanggan.',
    fr: 'Un autre téléphone ou une tablette montre au client le panier, le montant à payer et le code QRIS.',
  },
  'display.demo': {
    en: 'Demo mode has no server: connect this till to pair a customer display.',
    id: 'Mode demo tidak punya server: hubungkan kasir ini dulu untuk memasang layar pelanggan.',
    fr: 'Le mode démo n’a pas de serveur : connectez cette caisse pour associer un écran client.',
  },
  'display.pair': { en: 'Pair a display', id: 'Pasang layar', fr: 'Associer un écran' },
  'display.newCode': { en: 'New code', id: 'Kode baru', fr: 'Nouveau code' },
  'display.code': { en: 'Pairing code', id: 'Kode pemasangan', fr: 'Code d’association' },
  'display.scanHint': {
    en: 'On the display, scan this code, or open {url} and type it.',
    id: 'Di layar pelanggan, pindai kode ini, atau buka {url} dan ketik kodenya.',
    fr: 'Sur l’écran client, scannez ce code, ou ouvrez {url} et saisissez-le.',
  },
  'display.expires': { en: 'Valid until {time}', id: 'Berlaku sampai {time}', fr: 'Valable jusqu’à {time}' },
  'display.paired': { en: 'Paired displays', id: 'Layar terpasang', fr: 'Écrans associés' },
  'display.none': {
    en: 'No display is paired yet.',
    id: 'Belum ada layar yang terpasang.',
    fr: 'Aucun écran associé pour l’instant.',
  },
  'display.lastSeen': { en: 'Last seen {time}', id: 'Terakhir aktif {time}', fr: 'Vu le {time}' },
  'display.online': { en: 'Connected', id: 'Terhubung', fr: 'Connecté' },
  'display.offline': { en: 'Offline', id: 'Offline', fr: 'Hors ligne' },
  'display.refresh': { en: 'Refresh', id: 'Muat ulang', fr: 'Actualiser' },
  'display.revoke': { en: 'Disconnect', id: 'Putuskan', fr: 'Déconnecter' },

  // Customer display: pairing and waiting
  'display.pairTitle': { en: 'Customer display', id: 'Layar pelanggan', fr: 'Écran client' },
  'display.pairIntro': {
    en: 'Type the code shown on the till, in Settings › Customer display.',
    id: 'Ketik kode yang tampil di kasir, di Perangkat ini › Layar pelanggan.',
    fr: 'Saisissez le code affiché sur la caisse, dans Cet appareil › Écran client.',
  },
  'display.pairSubmit': { en: 'Pair', id: 'Pasang', fr: 'Associer' },
  'display.codeInvalid': {
    en: 'Unknown or expired code. Create a new code on the till.',
    id: 'Kode tidak dikenal atau kedaluwarsa. Buat kode baru di kasir.',
    fr: 'Code inconnu ou expiré. Créez un nouveau code sur la caisse.',
  },
  'display.tooMany': {
    en: 'Too many attempts. Try again in 15 minutes.',
    id: 'Terlalu banyak percobaan. Coba lagi dalam 15 menit.',
    fr: 'Trop d’essais. Réessayez dans 15 minutes.',
  },
  'display.unpaired': {
    en: 'This display was disconnected from the till.',
    id: 'Layar ini sudah diputus dari kasir.',
    fr: 'Cet écran a été déconnecté de la caisse.',
  },
  'display.waiting': { en: 'Waiting for the till…', id: 'Menunggu kasir…', fr: 'En attente de la caisse…' },
  'display.waitingHint': {
    en: 'Check that this display and the till are online.',
    id: 'Pastikan layar ini dan kasir sama-sama online.',
    fr: 'Vérifiez que cet écran et la caisse sont en ligne.',
  },

  // Customer display: what the customer reads
  'display.welcome': { en: 'Welcome', id: 'Selamat datang', fr: 'Bienvenue' },
  'display.hello': { en: 'Hello {name}', id: 'Halo {name}', fr: 'Bonjour {name}' },
  'display.yourOrder': { en: 'Your order', id: 'Pesanan Anda', fr: 'Votre commande' },
  'display.toPay': { en: 'To pay', id: 'Total bayar', fr: 'À payer' },
  'display.payWith': { en: 'Payment: {method}', id: 'Pembayaran: {method}', fr: 'Paiement : {method}' },
  'display.scanQris': {
    en: 'Scan with your banking or e-wallet app',
    id: 'Pindai dengan aplikasi bank atau dompet digital Anda',
    fr: 'Scannez avec votre application bancaire ou votre portefeuille mobile',
  },
  'display.thanks': { en: 'Thank you!', id: 'Terima kasih!', fr: 'Merci !' },
  'display.paid': { en: 'Paid', id: 'Dibayar', fr: 'Payé' },
  'display.change': { en: 'Change', id: 'Kembalian', fr: 'Monnaie' },
  'display.reviewDefault': { en: 'Leave us a review', id: 'Beri kami ulasan', fr: 'Laissez-nous un avis' },
  'display.reviewScan': {
    en: 'Scan the code with your phone.',
    id: 'Pindai kodenya dengan HP Anda.',
    fr: 'Scannez le code avec votre téléphone.',
  },
  'display.signTitle': { en: 'Signature', id: 'Tanda tangan', fr: 'Signature' },
  'display.signHint': {
    en: 'Sign inside the box with your finger.',
    id: 'Tanda tangani di dalam kotak dengan jari Anda.',
    fr: 'Signez du doigt dans le cadre.',
  },
  'display.signClear': { en: 'Clear', id: 'Hapus', fr: 'Effacer' },
  'display.signConfirm': { en: 'Confirm', id: 'Konfirmasi', fr: 'Confirmer' },
  'display.signEmpty': {
    en: 'Please sign inside the box first.',
    id: 'Tanda tangani dulu di dalam kotak.',
    fr: 'Signez d’abord dans le cadre.',
  },
  'display.signFailed': {
    en: 'Could not send, please try again.',
    id: 'Gagal mengirim, coba lagi.',
    fr: 'Échec de l’envoi, veuillez réessayer.',
  },
  'display.signThanks': {
    en: 'Thank you, signature received.',
    id: 'Terima kasih, tanda tangan diterima.',
    fr: 'Merci, signature reçue.',
  },

  // Every till of the business, as the owner sees them
  // What a device is for
  'device.purpose': { en: 'What this device is for', id: 'Perangkat ini untuk', fr: 'Usage de cet appareil' },
  'device.profile.till': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'device.profile.till.help': {
    en: 'Sells and takes payments.',
    id: 'Berjualan dan menerima pembayaran.',
    fr: 'Vend et encaisse.',
  },
  'device.profile.waiter': { en: 'Waiter’s phone', id: 'HP pelayan', fr: 'Téléphone de service' },
  'device.profile.waiter.help': {
    en: 'Takes orders at the table. Guests pay at a till.',
    id: 'Mencatat pesanan di meja. Tamu membayar di kasir.',
    fr: 'Prend les commandes à table. Les clients paient à une caisse.',
  },
  'device.profile.kitchen': { en: 'Kitchen screen', id: 'Layar dapur', fr: 'Écran de cuisine' },
  'device.profile.kitchen.help': {
    en: 'Shows the cooks what to make.',
    id: 'Menampilkan pesanan yang harus dibuat.',
    fr: 'Montre aux cuisiniers ce qu’il faut préparer.',
  },
  'device.profile.display': { en: 'Customer display', id: 'Layar pelanggan', fr: 'Écran client' },
  'device.profile.display.help': {
    en: 'Shows customers what they buy and what it costs.',
    id: 'Menunjukkan belanjaan dan totalnya kepada pelanggan.',
    fr: 'Montre aux clients leurs achats et le total.',
  },
  'device.profile.saved': {
    en: '{device}: {name}. It changes once it is online and nobody is paying there.',
    id: '{device}: {name}. Berubah begitu perangkat itu online dan tidak ada yang sedang membayar di sana.',
    fr: '{device} : {name}. Le changement se fait dès qu’il est en ligne et que personne n’y paie.',
  },
  'device.profile.now': {
    en: 'This device is now: {name}',
    id: 'Perangkat ini sekarang: {name}',
    fr: 'Cet appareil est maintenant : {name}',
  },
  'device.display.pair': { en: 'Pair it with a till', id: 'Pasangkan dengan kasir', fr: 'L’associer à une caisse' },
  'device.display.how': {
    en: 'At the till, open This device › Customer display › Pair a display. Then type its code here.',
    id: 'Di kasir, buka Perangkat ini › Layar pelanggan › Pasang layar. Lalu ketik kodenya di sini.',
    fr: 'Sur la caisse, ouvrez Cet appareil › Écran client › Associer un écran. Saisissez ensuite son code ici.',
  },
  'device.display.open': { en: 'Open the display', id: 'Buka layar pelanggan', fr: 'Ouvrir l’écran client' },

  'fleet.title': {
    en: 'Device fleet and incidents',
    id: 'Semua perangkat dan masalahnya',
    fr: 'Appareils et incidents',
  },
  'fleet.help': {
    en: 'Each till reports what its own hardware bridge states. An unknown capability stays unknown. A revoked till keeps what is still to recover.',
    id: 'Setiap perangkat melaporkan cara mencetak yang tersedia; tanda “?” berarti belum diketahui. Perangkat yang aksesnya dicabut tetap menyimpan data yang masih harus dipulihkan.',
    fr: 'Chaque caisse indique elle-même comment elle peut imprimer ; « ? » veut dire inconnu. Une caisse révoquée garde ce qui reste à récupérer.',
  },
  'fleet.loading': { en: 'Loading the fleet…', id: 'Memuat daftar perangkat…', fr: 'Chargement des appareils…' },
  'fleet.failed': {
    en: 'Fleet unavailable: {error}',
    id: 'Daftar perangkat tidak tersedia: {error}',
    fr: 'Liste des appareils indisponible : {error}',
  },
  'fleet.counter.print': {
    en: 'Print incidents: {count}',
    id: 'Masalah cetak: {count}',
    fr: 'Incidents d’impression : {count}',
  },
  'fleet.counter.payment': {
    en: 'Payment incidents: {count}',
    id: 'Masalah pembayaran: {count}',
    fr: 'Incidents de paiement : {count}',
  },
  'fleet.counter.rejected': {
    en: 'Refused sales in quarantine: {count}',
    id: 'Penjualan ditolak belum diurus: {count}',
    fr: 'Ventes refusées à traiter : {count}',
  },

  // Open incidents
  'fleet.incidentsTitle': { en: 'Open incidents', id: 'Masalah belum selesai', fr: 'Incidents ouverts' },
  'fleet.incidentsNone': {
    en: 'No open print or payment incident.',
    id: 'Tidak ada masalah cetak atau pembayaran yang belum selesai.',
    fr: 'Aucun incident d’impression ou de paiement ouvert.',
  },
  'fleet.kind.print': { en: 'Print', id: 'Cetak', fr: 'Impression' },
  'fleet.kind.payment': { en: 'Payment', id: 'Pembayaran', fr: 'Paiement' },
  'fleet.code.outcome_unknown': { en: 'outcome unknown', id: 'hasil belum diketahui', fr: 'issue inconnue' },
  'fleet.code.failed_before_send': {
    en: 'failed before sending',
    id: 'gagal sebelum dikirim',
    fr: 'échec avant l’envoi',
  },
  'fleet.code.waiting_permission': {
    en: 'waiting for permission',
    id: 'menunggu izin',
    fr: 'en attente d’autorisation',
  },
  'fleet.code.not_registered': { en: 'not registered', id: 'belum terdaftar', fr: 'non enregistrée' },
  'fleet.code.LATE_SUCCESS': { en: 'late success', id: 'berhasil terlambat', fr: 'succès tardif' },
  'fleet.code.CONFLICTING_EVIDENCE': {
    en: 'conflicting evidence',
    id: 'bukti bertentangan',
    fr: 'preuves contradictoires',
  },
  'fleet.source': { en: 'source {source}', id: 'sumber {source}', fr: 'source {source}' },
  'fleet.action.print.review': {
    en: 'open « Prints to check » on that till',
    id: 'buka “Cetakan perlu dicek” di kasir itu',
    fr: 'ouvrir « Impressions à vérifier » sur cette caisse',
  },
  'fleet.action.payment.resolve': {
    en: 'resolve with a note (owner or manager)',
    id: 'selesaikan dengan catatan (pemilik atau manajer)',
    fr: 'résoudre avec une note (propriétaire ou responsable)',
  },
  'fleet.action.payment.consult': {
    en: 'consult the provider by reference',
    id: 'cek ke penyedia dengan referensinya',
    fr: 'consulter le prestataire avec la référence',
  },

  // One device of the fleet
  'fleet.devicesTitle': { en: 'Devices ({count})', id: 'Perangkat ({count})', fr: 'Appareils ({count})' },
  'fleet.devicesNone': {
    en: 'No enrolled device.',
    id: 'Belum ada perangkat terdaftar.',
    fr: 'Aucun appareil enregistré.',
  },
  'fleet.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'fleet.revoked': { en: 'Revoked', id: 'Dicabut', fr: 'Révoqué' },
  'fleet.noReport': { en: 'no report yet', id: 'belum ada laporan', fr: 'aucun rapport reçu' },
  'fleet.version': { en: 'APK {version}', id: 'APK {version}', fr: 'APK {version}' },
  'fleet.versionUnknown': {
    en: 'APK version unknown',
    id: 'versi APK tidak diketahui',
    fr: 'version de l’APK inconnue',
  },
  'fleet.modelUnknown': { en: 'model unknown', id: 'model tidak diketahui', fr: 'modèle inconnu' },
  'fleet.seen': { en: 'last activity {time}', id: 'aktivitas terakhir {time}', fr: 'dernière activité {time}' },
  'fleet.neverSeen': { en: 'never seen', id: 'belum pernah aktif', fr: 'jamais vu' },
  'fleet.capsTitle': { en: 'Declared capabilities', id: 'Cara mencetak', fr: 'Modes d’impression' },
  'fleet.cap.tcp': { en: 'TCP', id: 'TCP', fr: 'TCP' },
  'fleet.cap.usb': { en: 'USB', id: 'USB', fr: 'USB' },
  'fleet.cap.bluetooth': { en: 'Bluetooth', id: 'Bluetooth', fr: 'Bluetooth' },
  'fleet.cap.system': { en: 'System print', id: 'Cetak sistem', fr: 'Impression système' },
  'fleet.behind': {
    en: 'Not up to date: latest version {version}',
    id: 'Belum diperbarui: versi terbaru {version}',
    fr: 'Pas à jour : dernière version {version}',
  },
  'fleet.stale': {
    en: 'No activity for 3 days',
    id: 'Tidak ada aktivitas selama 3 hari',
    fr: 'Aucune activité depuis 3 jours',
  },
  'fleet.toRecover': {
    en: 'To recover, nothing erased — refused sales: {quarantined}, prints to check: {prints}',
    id: 'Perlu dipulihkan, tidak ada yang dihapus — penjualan ditolak: {quarantined}, cetakan perlu dicek: {prints}',
    fr: 'À récupérer, rien n’est effacé — ventes refusées : {quarantined}, impressions à vérifier : {prints}',
  },
  'fleet.quarantined': {
    en: { one: '{count} refused sale in quarantine', other: '{count} refused sales in quarantine' },
    id: '{count} penjualan ditolak belum diurus',
    fr: { one: '{count} vente refusée à traiter', other: '{count} ventes refusées à traiter' },
  },
  'fleet.printCheck': {
    en: { one: '{count} print to check', other: '{count} prints to check' },
    id: '{count} cetakan perlu dicek',
    fr: { one: '{count} impression à vérifier', other: '{count} impressions à vérifier' },
  },

  // Banners about the version of the app
  'client.tooOldBanner': {
    en: 'This app ({version}) is older than the minimum version {min}. Operations stay on the till: update the app.',
    id: 'Versi aplikasi ini ({version}) di bawah versi minimum {min}. Data tetap tersimpan di kasir: perbarui aplikasi.',
    fr: 'Cette application ({version}) est plus ancienne que la version minimale {min}. Les opérations restent sur la caisse : mettez l’application à jour.',
  },
  'update.available': {
    en: 'New version {version} available',
    id: 'Versi baru {version} tersedia',
    fr: 'Nouvelle version {version} disponible',
  },
  'update.required': {
    en: 'Version {version} required: this app is too old for the server',
    id: 'Perlu versi {version}: versi aplikasi ini sudah usang untuk server',
    fr: 'Version {version} requise : cette application est trop ancienne pour le serveur',
  },
  'update.ready': {
    en: 'Update {version} ready',
    id: 'Pembaruan {version} siap',
    fr: 'Mise à jour {version} prête',
  },
  'update.updated': { en: 'Updated to {version}', id: 'Diperbarui ke {version}', fr: 'Mise à jour vers {version}' },
  'update.view': { en: 'View', id: 'Lihat', fr: 'Voir' },
  'update.apply': { en: 'Apply', id: 'Terapkan', fr: 'Appliquer' },
  'update.retry': { en: 'Try again', id: 'Coba lagi', fr: 'Réessayer' },

  // Updating the app
  'update.title': { en: 'Update {version}', id: 'Pembaruan {version}', fr: 'Mise à jour {version}' },
  'update.fromTo': {
    en: 'Installed version {from} → new version {to}',
    id: 'Versi terpasang {from} → versi baru {to}',
    fr: 'Version installée {from} → nouvelle version {to}',
  },
  'update.whatsNew': { en: "What's new", id: 'Yang baru', fr: 'Nouveautés' },
  'update.updatedTitle': {
    en: "What's new in {version}",
    id: 'Yang baru di {version}',
    fr: 'Nouveautés de la version {version}',
  },
  'update.releaseOf': { en: '{version} · {date}', id: '{version} · {date}', fr: '{version} · {date}' },
  'update.noNotes': {
    en: 'Fixes and improvements.',
    id: 'Perbaikan dan penyempurnaan.',
    fr: 'Corrections et améliorations.',
  },
  'update.reopen': {
    en: 'The app closes during the installation: reopen it afterwards. Data and the queue on the till are kept.',
    id: 'Aplikasi tertutup selama pemasangan: buka lagi setelahnya. Data dan antrean di kasir tetap tersimpan.',
    fr: 'L’application se ferme pendant l’installation : rouvrez-la ensuite. Les données et la file d’attente de la caisse sont gardées.',
  },
  'update.firstTime': {
    en: 'The first time, Android asks for « Install unknown apps » and a confirmation. After that, updates install by themselves (Android 12 and later).',
    id: 'Pertama kali, Android meminta izin “Instal aplikasi tidak dikenal” dan konfirmasi. Setelah itu, pembaruan terpasang sendiri (Android 12 ke atas).',
    fr: 'La première fois, Android demande « Installer des applis inconnues » et une confirmation. Ensuite, les mises à jour s’installent seules (Android 12 et plus).',
  },
  'update.install': { en: 'Update', id: 'Perbarui', fr: 'Mettre à jour' },
  'update.later': { en: 'Later', id: 'Nanti', fr: 'Plus tard' },
  'update.ok': { en: 'OK', id: 'OK', fr: 'OK' },
  'update.state.starting': {
    en: 'Starting the update…',
    id: 'Memulai pembaruan…',
    fr: 'Démarrage de la mise à jour…',
  },
  'update.state.permission': {
    en: 'Allow « Install unknown apps » for Tobrena POS, then come back to the app.',
    id: 'Izinkan “Instal aplikasi tidak dikenal” untuk Tobrena POS, lalu kembali ke aplikasi.',
    fr: 'Autorisez « Installer des applis inconnues » pour Tobrena POS, puis revenez dans l’application.',
  },
  'update.state.downloading': {
    en: 'Downloading the update… {progress} %',
    id: 'Mengunduh pembaruan… {progress} %',
    fr: 'Téléchargement de la mise à jour… {progress} %',
  },
  'update.state.downloadingUnknown': {
    en: 'Downloading the update…',
    id: 'Mengunduh pembaruan…',
    fr: 'Téléchargement de la mise à jour…',
  },
  'update.state.verifying': {
    en: 'Checking the update…',
    id: 'Memeriksa pembaruan…',
    fr: 'Vérification de la mise à jour…',
  },
  'update.state.installing': { en: 'Installing…', id: 'Memasang…', fr: 'Installation…' },
  'update.state.confirm': {
    en: 'Confirm the installation in the Android window.',
    id: 'Konfirmasi pemasangan di jendela Android.',
    fr: 'Confirmez l’installation dans la fenêtre Android.',
  },
  'update.state.success': {
    en: 'Update installed. Reopen Tobrena POS if it closed.',
    id: 'Pembaruan terpasang. Buka lagi Tobrena POS jika tertutup.',
    fr: 'Mise à jour installée. Rouvrez Tobrena POS s’il s’est fermé.',
  },
  'update.state.failed': {
    en: 'Update failed: {error}',
    id: 'Pembaruan gagal: {error}',
    fr: 'Échec de la mise à jour : {error}',
  },

  // The app's version, on this device's page
  'update.panel.title': { en: 'Application', id: 'Aplikasi', fr: 'Application' },
  'update.panel.version': { en: 'Version {version}', id: 'Versi {version}', fr: 'Version {version}' },
  'update.panel.apk': { en: 'APK {version}', id: 'APK {version}', fr: 'APK {version}' },
  'update.panel.build': { en: 'Build {code}', id: 'Build {code}', fr: 'Build {code}' },
  'update.panel.commit': { en: 'commit {revision}', id: 'commit {revision}', fr: 'commit {revision}' },
  'update.panel.builtAt': { en: 'built {date}', id: 'dibuat {date}', fr: 'compilée le {date}' },
  'update.panel.latest': {
    en: 'Latest version: {version}',
    id: 'Versi terbaru: {version}',
    fr: 'Dernière version : {version}',
  },
  'update.panel.behind': { en: 'Update available', id: 'Ada pembaruan', fr: 'Mise à jour disponible' },
  'update.panel.upToDate': { en: 'Up to date', id: 'Sudah terbaru', fr: 'À jour' },
  'update.panel.unknown': {
    en: 'Latest version unknown (server unreachable)',
    id: 'Versi terbaru tidak diketahui (server tidak dapat dihubungi)',
    fr: 'Dernière version inconnue (serveur injoignable)',
  },
  'update.panel.check': { en: 'Check for updates', id: 'Cek pembaruan', fr: 'Rechercher des mises à jour' },
  'update.panel.checking': { en: 'Checking…', id: 'Memeriksa…', fr: 'Vérification…' },
} satisfies TextRows
