import type { TextRows } from '../../shared/core/texts.ts'

/** The till's shifts: opening cash, petty cash, the count at the close, the drawer. */
export const cash = {
  // Opening a shift
  'shift.gateTitle': {
    en: 'Open the till to start selling',
    id: 'Buka kasir untuk mulai berjualan',
    fr: 'Ouvrez la caisse pour commencer à vendre',
  },
  'shift.gateHint': {
    en: 'Count the opening cash and choose the operator. Sales during this shift are recorded under their name.',
    id: 'Hitung kas awal dan pilih operator. Semua penjualan selama shift ini tercatat atas namanya.',
    fr: 'Comptez le fonds de caisse et choisissez l’opérateur. Les ventes de ce service lui seront rattachées.',
  },
  'shift.gateHintOwn': {
    en: 'Count the opening cash. Sales during this shift are recorded under your name.',
    id: 'Hitung kas awal. Semua penjualan selama shift ini tercatat atas nama Anda.',
    fr: 'Comptez le fonds de caisse. Les ventes de ce service vous seront rattachées.',
  },
  'shift.gateCreateStaff': { en: 'Create a staff member', id: 'Tambah karyawan', fr: 'Créer un membre de l’équipe' },
  'shift.noStaff': {
    en: 'First add somebody who works here: every shift is opened in an operator’s name.',
    id: 'Tambahkan dulu karyawan: setiap shift dibuka atas nama operator.',
    fr: 'Ajoutez d’abord un membre de l’équipe : chaque session s’ouvre au nom d’un opérateur.',
  },
  'shift.tillBusyTitle': {
    en: '{name}’s session is open on this till',
    id: 'Shift {name} masih terbuka di kasir ini',
    fr: 'La session de {name} est ouverte sur cette caisse',
  },
  'shift.tillBusy': {
    en: '{name} must close their session (count the drawer) before you open yours: everyone sells in their own session.',
    id: '{name} harus menutup shiftnya (menghitung laci) sebelum Anda membuka shift Anda: setiap orang berjualan di shiftnya sendiri.',
    fr: '{name} doit clôturer sa session (compter le tiroir) avant que tu ouvres la tienne : chacun vend dans sa propre session.',
  },
  'shift.tillBusyManager': {
    en: '{name} can no longer close it: a manager counts the drawer and closes it, then you open your session.',
    id: '{name} tidak bisa menutupnya lagi: manajer menghitung laci dan menutupnya, lalu Anda membuka shift Anda.',
    fr: '{name} ne peut plus la clôturer : un responsable compte le tiroir et la clôture, puis vous ouvrez la vôtre.',
  },
  'shift.tillBusySwitch': { en: 'Switch user', id: 'Ganti pengguna', fr: 'Changer d’utilisateur' },
  'shift.openTitle': { en: 'Open a shift', id: 'Buka shift', fr: 'Ouvrir une session' },
  'shift.openNotice': {
    en: 'Count the opening cash before starting your shift.',
    id: 'Hitung kas awal sebelum memulai shift Anda.',
    fr: 'Comptez le fonds de caisse avant de commencer votre session.',
  },
  'shift.openElsewhere': {
    en: '{name} already has a shift open on another till ({store}, since {time}). A second shift will get the sales of one of them refused at sync.',
    id: '{name} sudah punya shift terbuka di kasir lain ({store}, sejak {time}). Jika ada shift kedua, penjualan salah satunya akan ditolak saat sinkronisasi.',
    fr: '{name} a déjà une session ouverte sur une autre caisse ({store}, depuis {time}). Avec une deuxième session, les ventes de l’une des deux seront refusées à la synchronisation.',
  },
  'shift.startingCash': { en: 'Opening cash', id: 'Kas awal', fr: 'Fonds de caisse' },
  'shift.openSubmit': { en: 'Open the till', id: 'Buka kasir', fr: 'Ouvrir la caisse' },
  'shift.opened': { en: 'Shift opened.', id: 'Shift dibuka.', fr: 'Session ouverte.' },

  // Shift page
  'shifts.open': { en: 'Open a shift', id: 'Buka shift', fr: 'Ouvrir une session' },
  'shifts.close': { en: 'Close the shift', id: 'Tutup shift', fr: 'Clôturer la session' },
  'shifts.none': {
    en: 'You have no open shift. Open the till before your next sale.',
    id: 'Anda belum membuka shift. Buka kasir sebelum penjualan berikutnya.',
    fr: 'Vous n’avez aucune session ouverte. Ouvrez la caisse avant votre prochaine vente.',
  },
  'shifts.openNotice': {
    en: 'Shift opened on {date} by {name}. Expected amounts stay hidden until closing.',
    id: 'Shift dibuka pada {date} oleh {name}. Jumlah seharusnya disembunyikan sampai shift ditutup.',
    fr: 'Session ouverte le {date} par {name}. Les montants attendus restent masqués jusqu’à la clôture.',
  },
  'shifts.session': { en: 'Shift', id: 'Shift', fr: 'Session de caisse' },
  'shifts.openStatus': { en: 'Open', id: 'Terbuka', fr: 'Ouverte' },
  'shifts.closed': { en: 'Closed', id: 'Ditutup', fr: 'Clôturée' },
  'shifts.cashMove': { en: 'Cash in / out', id: 'Kas masuk / keluar', fr: 'Entrée / sortie d’espèces' },
  'shifts.cashMoves': { en: 'Cash in and out', id: 'Kas masuk dan keluar', fr: 'Entrées et sorties d’espèces' },
  'shifts.in': { en: 'In', id: 'Masuk', fr: 'Entrée' },
  'shifts.out': { en: 'Out', id: 'Keluar', fr: 'Sortie' },
  'shift.detailTitle': { en: 'Shift', id: 'Shift', fr: 'Session de caisse' },
  'shift.salesTotal': { en: 'Sales total', id: 'Total penjualan', fr: 'Total des ventes' },
  'shift.hiddenDuring': {
    en: 'Expected amounts stay hidden during the shift.',
    id: 'Jumlah seharusnya disembunyikan selama shift.',
    fr: 'Les montants attendus restent masqués pendant la session.',
  },

  // Petty cash
  'shift.cashTitle': { en: 'Cash movement', id: 'Kas masuk / keluar', fr: 'Mouvement d’espèces' },
  'shift.cashIn': { en: 'Cash in', id: 'Kas masuk', fr: 'Entrée d’espèces' },
  'shift.cashOut': { en: 'Cash out', id: 'Kas keluar', fr: 'Sortie d’espèces' },
  'shift.colleagueDrawer': {
    en: 'Cash is counted in the drawer of {name}.',
    id: 'Uang tunai dihitung di laci {name}.',
    fr: 'Les espèces sont comptées dans le tiroir de {name}.',
  },
  'shift.cashNeedsShift': {
    en: 'Open a shift before this cash movement.',
    id: 'Buka shift dulu untuk mencatat kas.',
    fr: 'Ouvrez une session avant ce mouvement d’espèces.',
  },
  'shift.cashCategory': { en: 'Category', id: 'Kategori', fr: 'Catégorie' },
  'shift.supplierPick': { en: 'Supplier (optional)', id: 'Pemasok (opsional)', fr: 'Fournisseur (facultatif)' },
  'shift.supplierNone': { en: 'None', id: 'Tidak ada', fr: 'Aucun' },
  'shift.supplierName': {
    en: 'Supplier name (optional)',
    id: 'Nama pemasok (opsional)',
    fr: 'Nom du fournisseur (facultatif)',
  },
  'shift.cashPhoto': { en: 'Receipt photo', id: 'Foto nota', fr: 'Photo du reçu' },
  'shift.cashPhotoTake': { en: 'Take the receipt photo', id: 'Ambil foto nota', fr: 'Photographier le reçu' },
  'shift.cashPhotoRemove': { en: 'Remove the photo', id: 'Hapus foto', fr: 'Retirer la photo' },
  'shift.cashPhotoRequired': {
    en: 'Required above {amount}.',
    id: 'Wajib di atas {amount}.',
    fr: 'Obligatoire au-delà de {amount}.',
  },
  'shift.cashPhotoMissing': {
    en: 'Add the receipt photo: required above {amount}.',
    id: 'Tambahkan foto nota: wajib di atas {amount}.',
    fr: 'Ajoutez la photo du reçu : obligatoire au-delà de {amount}.',
  },
  'shift.photoAlt': { en: 'Receipt {n}', id: 'Nota {n}', fr: 'Reçu {n}' },
  'shift.cashNoteRequired': {
    en: 'Say why this cash comes in.',
    id: 'Tulis alasan kas ini masuk.',
    fr: 'Indiquez pourquoi ces espèces entrent.',
  },
  'shift.cashDone': {
    en: 'Cash movement recorded.',
    id: 'Kas masuk / keluar dicatat.',
    fr: 'Mouvement d’espèces enregistré.',
  },
  'shift.cashOuts': { en: 'Cash outs', id: 'Kas keluar', fr: 'Sorties d’espèces' },
  'shift.cashOutsAll': { en: 'All categories', id: 'Semua kategori', fr: 'Toutes les catégories' },
  'shift.cashOutsFilter': { en: 'Filter by category', id: 'Saring menurut kategori', fr: 'Filtrer par catégorie' },
  'shift.cashOutsEmpty': {
    en: 'No cash out in this category.',
    id: 'Tidak ada kas keluar di kategori ini.',
    fr: 'Aucune sortie d’espèces dans cette catégorie.',
  },
  'shift.uncategorized': { en: 'Uncategorised', id: 'Tanpa kategori', fr: 'Sans catégorie' },

  // Closing a shift: the count
  'shift.closeTitle': { en: 'Close shift', id: 'Tutup shift', fr: 'Clôturer la session' },
  'shift.closeNotice': {
    en: 'Blind close: enter the total actually counted. The expected amount and the difference appear after confirmation.',
    id: 'Hitung dulu, baru dicocokkan: isi total yang benar-benar dihitung. Jumlah seharusnya dan selisih tampil setelah konfirmasi.',
    fr: 'Clôture à l’aveugle : saisissez le total réellement compté. Le montant attendu et l’écart s’affichent après confirmation.',
  },
  'shift.closeNoticeShown': {
    en: 'Count the drawer and the slips: what each method should hold is shown.',
    id: 'Hitung laci dan slip: jumlah seharusnya tiap metode ditampilkan.',
    fr: 'Comptez le tiroir et les bordereaux : ce que chaque mode doit contenir est affiché.',
  },
  'shift.partial': {
    en: 'This device lacks the first sales of this shift. Its totals and any difference show once it is connected.',
    id: 'Perangkat ini tidak menyimpan penjualan awal shift ini. Total dan selisihnya tampil setelah tersambung.',
    fr: 'Cet appareil n’a pas les premières ventes de cette session. Ses totaux et un écart éventuel s’affichent une fois connecté.',
  },
  'shift.partialReason': {
    en: 'The difference is not known yet: say now what may explain one.',
    id: 'Selisihnya belum diketahui: tulis sekarang apa yang mungkin menjelaskannya.',
    fr: 'L’écart n’est pas encore connu : indiquez dès maintenant ce qui pourrait l’expliquer.',
  },
  'shift.rejectedPending': {
    en: {
      one: 'Refused sale pending: {count}, {amount}, cash {cash}. This cash is in the drawer but not in the expected cash.',
      other:
        'Refused sales pending: {count}, {amount}, cash {cash}. This cash is in the drawer but not in the expected cash.',
    },
    id: 'Penjualan ditolak yang tertunda: {count}, {amount}, tunai {cash}. Uang ini ada di laci tetapi tidak termasuk tunai seharusnya.',
    fr: {
      one: 'Vente refusée en attente : {count}, {amount}, espèces {cash}. Ces espèces sont dans le tiroir mais pas dans les espèces attendues.',
      other:
        'Ventes refusées en attente : {count}, {amount}, espèces {cash}. Ces espèces sont dans le tiroir mais pas dans les espèces attendues.',
    },
  },
  'shift.openMoney': {
    en: 'Paid in this shift, and in no sale yet: {payments}. The slips, or the drawer, show that much more.',
    id: 'Dibayar di shift ini, belum masuk penjualan: {payments}. Total di slip atau uang di laci lebih besar sebanyak itu.',
    fr: 'Payé pendant ce service, sans vente pour l’instant : {payments}. Les tickets de carte, ou le tiroir, montrent autant en plus.',
  },
  'shift.rejectedRefunds': {
    en: {
      one: 'Refused refund: {count}, {amount}, cash {cash}. This cash has left the drawer but is still in the expected cash.',
      other:
        'Refused refunds: {count}, {amount}, cash {cash}. This cash has left the drawer but is still in the expected cash.',
    },
    id: 'Refund ditolak: {count}, {amount}, tunai {cash}. Uang ini sudah keluar dari laci tetapi masih termasuk tunai seharusnya.',
    fr: {
      one: 'Remboursement refusé : {count}, {amount}, espèces {cash}. Ces espèces ont quitté le tiroir mais comptent encore dans les espèces attendues.',
      other:
        'Remboursements refusés : {count}, {amount}, espèces {cash}. Ces espèces ont quitté le tiroir mais comptent encore dans les espèces attendues.',
    },
  },
  'shift.rejectedMoves': {
    en: {
      one: 'Refused cash movement or method correction: {count}, cash {cash}. The expected amounts leave it out.',
      other:
        'Refused cash movements and method corrections: {count}, cash {cash}. The expected amounts leave them out.',
    },
    id: 'Mutasi kas atau koreksi metode ditolak: {count}, tunai {cash}. Jumlah seharusnya tidak menghitungnya.',
    fr: {
      one: 'Mouvement d’espèces ou correction du mode refusé : {count}, espèces {cash}. Les montants attendus n’en tiennent pas compte.',
      other:
        'Mouvements d’espèces et corrections du mode refusés : {count}, espèces {cash}. Les montants attendus n’en tiennent pas compte.',
    },
  },
  'shift.openTickets': {
    en: { one: '{count} ticket still open', other: '{count} tickets still open' },
    id: '{count} pesanan masih terbuka',
    fr: { one: '{count} ticket encore ouvert', other: '{count} tickets encore ouverts' },
  },
  'shift.openTicketsHint': {
    en: 'Charge them or leave them to the next shift: they stay open after the close.',
    id: 'Tagih atau biarkan untuk shift berikutnya: pesanan tetap terbuka setelah tutup shift.',
    fr: 'Encaissez-les ou laissez-les à la session suivante : ils restent ouverts après la clôture.',
  },
  'shift.openTicketsConfirm': {
    en: 'I checked the open tickets',
    id: 'Saya sudah memeriksa pesanan terbuka',
    fr: 'J’ai vérifié les tickets ouverts',
  },
  'shift.openTicketsRequired': {
    en: 'Confirm the open tickets first.',
    id: 'Konfirmasi pesanan terbuka dulu.',
    fr: 'Confirmez d’abord les tickets ouverts.',
  },
  'shift.denominations': {
    en: 'Count by notes and coins',
    id: 'Hitung per pecahan',
    fr: 'Compter par billets et pièces',
  },
  'shift.denominationsHelp': {
    en: 'Number of notes and coins: the total fills the counted cash.',
    id: 'Isi jumlah lembar dan koin: totalnya langsung masuk ke tunai terhitung.',
    fr: 'Nombre de billets et de pièces : le total remplit les espèces comptées.',
  },
  'shift.denominationCount': { en: 'Number of {value}', id: 'Jumlah {value}', fr: 'Nombre de {value}' },
  'shift.denominationLess': { en: 'One less {value}', id: 'Kurangi satu {value}', fr: 'Un {value} de moins' },
  'shift.denominationMore': { en: 'One more {value}', id: 'Tambah satu {value}', fr: 'Un {value} de plus' },
  'shift.gridTotal': {
    en: 'Notes and coins total',
    id: 'Total uang kertas dan koin',
    fr: 'Total des billets et pièces',
  },
  'shift.gridMismatch': {
    en: 'The notes and coins make {grid}, not {counted}: fix the count or clear the grid.',
    id: 'Uang kertas dan koin berjumlah {grid}, bukan {counted}: perbaiki hitungan atau kosongkan daftar.',
    fr: 'Les billets et pièces font {grid}, pas {counted} : corrigez le compte ou videz la grille.',
  },
  'shift.actualCash': {
    en: 'Cash actually counted',
    id: 'Tunai yang benar-benar dihitung',
    fr: 'Espèces réellement comptées',
  },
  'shift.expected': { en: 'Expected cash', id: 'Tunai seharusnya', fr: 'Espèces attendues' },
  'shift.expectedNow': { en: 'Expected : {amount}', id: 'Seharusnya: {amount}', fr: 'Attendu : {amount}' },
  'shift.counted': { en: 'Counted cash', id: 'Tunai terhitung', fr: 'Espèces comptées' },
  'shift.countedSum': { en: 'Counted', id: 'Terhitung', fr: 'Compté' },
  'shift.agrees': { en: 'The drawer agrees', id: 'Isi laci cocok', fr: 'Le tiroir est juste' },
  'shift.missing': { en: '{amount} missing', id: 'Kurang {amount}', fr: 'Il manque {amount}' },
  'shift.tooMuch': { en: '{amount} too much', id: 'Lebih {amount}', fr: '{amount} en trop' },
  'shift.slips': { en: 'Slips of the other methods', id: 'Slip metode lain', fr: 'Bordereaux des autres modes' },
  'shift.slipsHelp': {
    en: "Total on the EDC terminal slip (or the method's report), fees included. Leave empty if not counted.",
    id: 'Total di slip mesin EDC (atau laporan metodenya), termasuk biaya. Kosongkan jika tidak dihitung.',
    fr: 'Total du bordereau du TPE (ou du relevé du mode), frais inclus. Laissez vide si non compté.',
  },
  'shift.slipLabel': { en: '{name} slip', id: 'Slip {name}', fr: 'Bordereau {name}' },
  'shift.slipNotCounted': { en: 'Not counted', id: 'Tidak dihitung', fr: 'Non compté' },
  'shift.differenceReason': { en: 'Reason for the difference', id: 'Alasan selisih', fr: 'Motif de l’écart' },
  'shift.differenceReasonHelp': {
    en: 'Required when a difference exceeds {amount}.',
    id: 'Wajib jika selisih melebihi {amount}.',
    fr: 'Obligatoire quand un écart dépasse {amount}.',
  },
  'shift.closeNote': { en: 'Closing note', id: 'Catatan penutupan', fr: 'Note de clôture' },
  'shift.closeNext': { en: 'Continue', id: 'Lanjutkan', fr: 'Continuer' },

  // Closing a shift: the review
  'shift.reviewShown': {
    en: 'Check before closing: the shift is not closed yet.',
    id: 'Periksa sebelum menutup: shift belum ditutup.',
    fr: 'Vérifiez avant de clôturer : la session n’est pas encore clôturée.',
  },
  'shift.reviewBlind': {
    en: 'Check your count: the shift is not closed yet. Expected cash and the difference appear in the Z report once you confirm.',
    id: 'Periksa hitungan Anda: shift belum ditutup. Tunai seharusnya dan selisih tampil di laporan Z setelah Anda konfirmasi.',
    fr: 'Vérifiez votre compte : la session n’est pas encore clôturée. Les espèces attendues et l’écart s’affichent dans le rapport Z une fois confirmé.',
  },
  'shift.reviewCash': { en: 'Cash drawer', id: 'Laci kas', fr: 'Tiroir-caisse' },
  'shift.reviewMore': { en: 'Other', id: 'Lainnya', fr: 'Autres' },
  'shift.closeEdit': { en: 'Edit', id: 'Ubah', fr: 'Modifier' },
  'shift.closeBack': { en: 'Back to the count', id: 'Kembali ke hitungan', fr: 'Revenir au comptage' },
  'shift.closeConfirm': { en: 'Confirm shift close', id: 'Konfirmasi tutup shift', fr: 'Confirmer la clôture' },

  // Cash drawer
  'drawer.noSaleTitle': {
    en: 'Open the drawer without sale',
    id: 'Buka laci tanpa penjualan',
    fr: 'Ouvrir le tiroir sans vente',
  },
  'drawer.reason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'drawer.open': { en: 'Open', id: 'Buka', fr: 'Ouvrir' },
  'drawer.commandSent': {
    en: 'Opening command sent to the drawer. Not confirmed open.',
    id: 'Perintah membuka laci sudah dikirim. Pastikan lacinya terbuka.',
    fr: 'Commande d’ouverture envoyée au tiroir. Ouverture non confirmée.',
  },
} satisfies TextRows
