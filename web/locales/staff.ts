import type { TextRows } from '../../shared/core/texts.ts'

/** What the team's own pages say: counts, receivings, stock movements, transfers, tasks and their review. */
export const staff = {
  // Pages and their sections
  'staff.title.stockops': { en: 'Report a movement', id: 'Laporkan mutasi', fr: 'Déclarer un mouvement' },
  'staff.title.activity': { en: 'My activity', id: 'Aktivitas saya', fr: 'Mon activité' },
  'staff.yourSpace': { en: 'Your space · {store}', id: 'Ruang Anda · {store}', fr: 'Votre espace · {store}' },
  'staff.draftsKept': {
    en: { one: '{count} draft kept', other: '{count} drafts kept' },
    id: '{count} draf tersimpan',
    fr: { one: '{count} brouillon gardé', other: '{count} brouillons gardés' },
  },
  'staff.section.sessions': { en: 'Count sessions', id: 'Sesi hitung', fr: 'Sessions de comptage' },
  'staff.section.expected': { en: 'Expected deliveries', id: 'Kiriman yang ditunggu', fr: 'Livraisons attendues' },
  'staff.section.tasks': { en: 'Tasks', id: 'Tugas', fr: 'Tâches' },
  'staff.myReports': { en: 'My reports', id: 'Laporan saya', fr: 'Mes déclarations' },
  'staff.report': { en: 'Report', id: 'Laporan', fr: 'Déclaration' },
  'staff.noReports': { en: 'No reports yet.', id: 'Belum ada laporan.', fr: 'Aucune déclaration pour l’instant.' },
  'staff.noTransfers': { en: 'No transfer yet.', id: 'Belum ada transfer.', fr: 'Aucun transfert pour l’instant.' },
  'staff.start': { en: 'Start', id: 'Mulai', fr: 'Commencer' },
  'staff.countIntro': {
    en: 'Enter only what you actually counted. Empty lines are not reported as zero.',
    id: 'Isi hanya yang benar-benar Anda hitung. Baris kosong tidak dilaporkan sebagai nol.',
    fr: 'Saisissez seulement ce que vous avez réellement compté. Une ligne vide n’est pas déclarée à zéro.',
  },
  'staff.deliveryIntro': {
    en: 'Count the delivery and take a photo. Ordered quantities stay hidden.',
    id: 'Hitung kiriman dan ambil foto. Jumlah yang dipesan tetap disembunyikan.',
    fr: 'Comptez la livraison et prenez une photo. Les quantités commandées restent masquées.',
  },
  'staff.transferIntro': {
    en: 'When sending, count what you actually pack. When receiving, count without seeing the shipped quantities.',
    id: 'Saat mengirim, hitung yang benar-benar Anda kemas. Saat menerima, hitung tanpa melihat jumlah yang dikirim.',
    fr: 'À l’envoi, comptez ce que vous emballez réellement. À la réception, comptez sans voir les quantités envoyées.',
  },

  // The hub of stock operations
  'staff.hub.title': { en: 'Stock operations', id: 'Operasi stok', fr: 'Opérations de stock' },
  'staff.hub.sessions': {
    en: { one: '{count} count session waiting', other: '{count} count sessions waiting' },
    id: '{count} sesi hitung menunggu',
    fr: { one: '{count} session de comptage en attente', other: '{count} sessions de comptage en attente' },
  },
  'staff.hub.countsNone': {
    en: 'No session · free count',
    id: 'Tidak ada sesi · hitung bebas',
    fr: 'Aucune session · comptage libre',
  },
  'staff.hub.deliveries': {
    en: { one: '{count} delivery expected', other: '{count} deliveries expected' },
    id: '{count} kiriman ditunggu',
    fr: { one: '{count} livraison attendue', other: '{count} livraisons attendues' },
  },
  'staff.hub.deliveriesNone': {
    en: 'Nothing expected · unscheduled receipt',
    id: 'Tidak ada kiriman · penerimaan tanpa jadwal',
    fr: 'Rien d’attendu · réception non annoncée',
  },
  'staff.hub.transfers': {
    en: { one: '{count} transfer waiting for you', other: '{count} transfers waiting for you' },
    id: '{count} transfer menunggu Anda',
    fr: { one: '{count} transfert vous attend', other: '{count} transferts vous attendent' },
  },
  'staff.hub.transfersNone': {
    en: 'Ask another shop for goods',
    id: 'Minta barang ke toko lain',
    fr: 'Demander des articles à une autre boutique',
  },
  'staff.hub.stockops': {
    en: 'Breakage, loss, expiry, own use',
    id: 'Pecah, hilang, kedaluwarsa, pakai sendiri',
    fr: 'Casse, perte, péremption, usage interne',
  },

  // Features a manager turned off
  'staff.stockOpsOff': {
    en: 'Stock movements are turned off by your manager.',
    id: 'Mutasi stok dinonaktifkan manajer Anda.',
    fr: 'Les mouvements de stock sont désactivés par votre responsable.',
  },
  'staff.countsOff': {
    en: 'Stock counts are turned off by your manager.',
    id: 'Hitung stok dinonaktifkan manajer Anda.',
    fr: 'Les comptages sont désactivés par votre responsable.',
  },
  'staff.receptionsOff': {
    en: 'Receiving is turned off by your manager.',
    id: 'Penerimaan barang dinonaktifkan manajer Anda.',
    fr: 'Les réceptions sont désactivées par votre responsable.',
  },
  'staff.transfersOff': {
    en: 'Transfers are turned off by your manager.',
    id: 'Transfer stok dinonaktifkan manajer Anda.',
    fr: 'Les transferts sont désactivés par votre responsable.',
  },
  'staff.activityOff': {
    en: 'Personal activity is turned off by your manager.',
    id: 'Aktivitas pribadi dinonaktifkan manajer Anda.',
    fr: 'L’activité personnelle est désactivée par votre responsable.',
  },
  'staff.stockOpsDisabled': {
    en: 'Stock movements are turned off.',
    id: 'Mutasi stok dinonaktifkan.',
    fr: 'Les mouvements de stock sont désactivés.',
  },
  'staff.countsDisabled': {
    en: 'Stock counts are turned off.',
    id: 'Hitung stok dinonaktifkan.',
    fr: 'Les comptages sont désactivés.',
  },
  'staff.freeCountsDisabled': {
    en: 'Free counts are turned off.',
    id: 'Hitung bebas dinonaktifkan.',
    fr: 'Les comptages libres sont désactivés.',
  },
  'staff.receptionsDisabled': {
    en: 'Receiving is turned off.',
    id: 'Penerimaan barang dinonaktifkan.',
    fr: 'Les réceptions sont désactivées.',
  },
  'staff.freeReceptionsDisabled': {
    en: 'Unannounced receiving is turned off.',
    id: 'Penerimaan tanpa jadwal dinonaktifkan.',
    fr: 'Les réceptions non annoncées sont désactivées.',
  },
  'staff.transfersDisabled': {
    en: 'Transfers are turned off.',
    id: 'Transfer stok dinonaktifkan.',
    fr: 'Les transferts sont désactivés.',
  },
  'staff.managerOnly': {
    en: 'Only a manager can do this.',
    id: 'Hanya manajer yang dapat melakukannya.',
    fr: 'Seul un responsable peut le faire.',
  },

  // Reports in a list
  'staff.doc.inventory_count': { en: 'Stock count', id: 'Stok opname', fr: 'Inventaire' },
  'staff.doc.reception': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'staff.doc.stock_op': { en: 'Stock movement', id: 'Mutasi stok', fr: 'Mouvement de stock' },
  'staff.doc.task_done': { en: 'Task done', id: 'Tugas selesai', fr: 'Tâche terminée' },
  'staff.doc.transfer_request': { en: 'Transfer request', id: 'Permintaan transfer', fr: 'Demande de transfert' },
  'staff.doc.transfer_shipment': { en: 'Shipment', id: 'Pengiriman', fr: 'Expédition' },
  'staff.status.submitted': { en: 'To review', id: 'Perlu diperiksa', fr: 'À vérifier' },
  'staff.status.applied': { en: 'Validated', id: 'Diterapkan', fr: 'Validé' },
  'staff.status.rejected': { en: 'Rejected', id: 'Ditolak', fr: 'Refusé' },
  'staff.status.requested': { en: 'Requested', id: 'Diminta', fr: 'Demandé' },
  'staff.status.approved': { en: 'Approved', id: 'Disetujui', fr: 'Approuvé' },
  'staff.status.shipped': { en: 'In transit', id: 'Dalam perjalanan', fr: 'En transit' },
  'staff.status.expected': { en: 'Expected', id: 'Ditunggu', fr: 'Attendue' },
  'staff.declaredItems': {
    en: { one: '{count} item reported', other: '{count} items reported' },
    id: '{count} produk dilaporkan',
    fr: { one: '{count} article déclaré', other: '{count} articles déclarés' },
  },
  'staff.photos': {
    en: { one: '{count} photo', other: '{count} photos' },
    id: '{count} foto',
    fr: { one: '{count} photo', other: '{count} photos' },
  },
  'staff.itemUnavailable': { en: 'Item unavailable', id: 'Produk tidak tersedia', fr: 'Article indisponible' },

  // Every report sheet
  'staff.intro.default': {
    en: 'Your report is kept offline, then sent.',
    id: 'Laporan Anda disimpan offline, lalu dikirim.',
    fr: 'Votre déclaration est gardée hors ligne, puis envoyée.',
  },
  'staff.intro.count': {
    en: 'Leave any uncounted item empty. Your entries are saved for your profile and this store.',
    id: 'Kosongkan produk yang tidak dihitung. Isian Anda disimpan untuk profil Anda dan toko ini.',
    fr: 'Laissez vide tout article non compté. Vos saisies sont gardées pour votre profil et cette boutique.',
  },
  'staff.intro.receiving': {
    en: 'Enter the quantities actually received, without comparing with expected quantities.',
    id: 'Isi jumlah yang benar-benar diterima, tanpa membandingkan dengan jumlah yang seharusnya.',
    fr: 'Saisissez les quantités réellement reçues, sans les comparer aux quantités attendues.',
  },
  'staff.intro.approve': {
    en: 'Approved quantities will be visible to the source store only.',
    id: 'Jumlah yang disetujui hanya terlihat oleh toko sumber.',
    fr: 'Les quantités approuvées ne seront visibles que par la boutique source.',
  },
  'staff.draftSaved': {
    en: '· Draft saved {time}',
    id: '· Draf disimpan {time}',
    fr: '· Brouillon enregistré à {time}',
  },
  'staff.addNote': { en: 'Add a note', id: 'Tambah catatan', fr: 'Ajouter une note' },
  'staff.noteRequired': { en: 'Note (required)', id: 'Catatan (wajib)', fr: 'Note (obligatoire)' },
  'staff.sendReport': { en: 'Send report', id: 'Kirim laporan', fr: 'Envoyer la déclaration' },
  'staff.linesHint': {
    en: 'Search or scan an item to add its line.',
    id: 'Cari atau pindai produk untuk menambahkannya.',
    fr: 'Recherchez ou scannez un article pour ajouter sa ligne.',
  },
  'staff.removeLine': { en: 'Remove line', id: 'Hapus baris', fr: 'Retirer la ligne' },
  'staff.qty.actual': { en: 'Actual quantity', id: 'Jumlah sebenarnya', fr: 'Quantité réelle' },
  'staff.qty.wanted': { en: 'Quantity needed', id: 'Jumlah dibutuhkan', fr: 'Quantité voulue' },
  'staff.qty.approved': { en: 'Approved quantity', id: 'Jumlah disetujui', fr: 'Quantité approuvée' },
  'staff.qty.removed': { en: 'Quantity removed', id: 'Jumlah dikeluarkan', fr: 'Quantité retirée' },
  'staff.qty.ordered': {
    en: 'Ordered quantity (if known)',
    id: 'Jumlah dipesan (jika tahu)',
    fr: 'Quantité commandée (si connue)',
  },
  'staff.qty.less': { en: 'Less', id: 'Kurangi', fr: 'Moins' },
  'staff.qty.more': { en: 'More', id: 'Tambah', fr: 'Plus' },
  'staff.totals.lines': {
    en: { one: '{count} item', other: '{count} items' },
    id: '{count} produk',
    fr: { one: '{count} article', other: '{count} articles' },
  },
  'staff.totals.units': {
    en: { one: '{n} unit', other: '{n} units' },
    id: '{n} unit',
    fr: { one: '{n} unité', other: '{n} unités' },
  },

  // Finding and scanning items
  'staff.scanOrSearch': {
    en: 'Scan or search an item',
    id: 'Pindai atau cari produk',
    fr: 'Scanner ou rechercher un article',
  },
  'staff.searchResults': { en: 'Matching items', id: 'Produk yang cocok', fr: 'Articles trouvés' },
  'staff.searchNone': {
    en: 'No item matches “{query}”.',
    id: 'Tidak ada produk yang cocok dengan “{query}”.',
    fr: 'Aucun article ne correspond à « {query} ».',
  },
  'staff.scanNotHere': {
    en: 'Scanning adds nothing on this sheet.',
    id: 'Pindai tidak menambah apa pun di lembar ini.',
    fr: 'Scanner n’ajoute rien sur cette fiche.',
  },
  'staff.scanNotInCount': {
    en: '{name} is not part of this count.',
    id: '{name} tidak termasuk hitungan ini.',
    fr: '{name} ne fait pas partie de ce comptage.',
  },

  // Stock counts
  'staff.countSession': { en: 'Count session', id: 'Sesi hitung', fr: 'Session de comptage' },
  'staff.freeCount': { en: 'Free count', id: 'Hitung bebas', fr: 'Comptage libre' },
  'staff.recountIndependent': {
    en: 'Independent recount',
    id: 'Hitung ulang independen',
    fr: 'Recomptage indépendant',
  },
  'staff.recountOtherPerson': {
    en: 'This recount must be done by someone other than the first counter.',
    id: 'Hitung ulang ini harus dilakukan orang selain penghitung pertama.',
    fr: 'Ce recomptage doit être fait par une autre personne que le premier compteur.',
  },
  'staff.recountSomeoneElse': {
    en: 'This recount must be done by someone else.',
    id: 'Hitung ulang ini harus dilakukan orang lain.',
    fr: 'Une autre personne doit faire ce recomptage.',
  },
  'staff.reservedOther': {
    en: 'Reserved for another team member',
    id: 'Untuk anggota tim lain',
    fr: 'Réservé à un autre membre de l’équipe',
  },
  'staff.sessionNotFound': {
    en: 'This session cannot be found.',
    id: 'Sesi ini tidak ditemukan.',
    fr: 'Cette session est introuvable.',
  },
  'staff.area': { en: 'Area / location', id: 'Area / lokasi', fr: 'Zone / emplacement' },
  'staff.countFilter.label': { en: 'Show', id: 'Tampilkan', fr: 'Afficher' },
  'staff.countFilter.todo': { en: 'Not counted', id: 'Belum dihitung', fr: 'Non comptés' },
  'staff.countFilter.done': { en: 'Counted', id: 'Sudah dihitung', fr: 'Comptés' },
  'staff.countProgress': {
    en: '{done} / {total} counted',
    id: '{done} / {total} dihitung',
    fr: '{done} / {total} comptés',
  },

  // Receiving
  'staff.freeReception': { en: 'Unannounced receiving', id: 'Penerimaan tanpa jadwal', fr: 'Réception non annoncée' },
  'staff.expectedDelivery': { en: 'Expected delivery', id: 'Kiriman yang ditunggu', fr: 'Livraison attendue' },
  'staff.deliveryNotExpected': {
    en: 'This delivery is no longer expected.',
    id: 'Kiriman ini tidak ditunggu lagi.',
    fr: 'Cette livraison n’est plus attendue.',
  },
  'staff.countDelivery': { en: 'Count the delivery', id: 'Hitung kiriman', fr: 'Compter la livraison' },
  'staff.countReception': { en: 'Count the delivery', id: 'Hitung kiriman', fr: 'Compter la livraison' },
  'staff.origin': { en: 'Origin', id: 'Asal', fr: 'Origine' },
  'staff.otherStore': { en: 'Other store', id: 'Toko lain', fr: 'Autre boutique' },
  'staff.villa': { en: 'Villa', id: 'Vila', fr: 'Villa' },
  'staff.notSpecifiedF': { en: 'Not specified', id: 'Tidak ditentukan', fr: 'Non précisée' },
  'staff.supplierOptional': { en: 'Supplier (optional)', id: 'Pemasok (opsional)', fr: 'Fournisseur (facultatif)' },
  'staff.notListed': { en: 'Not listed', id: 'Tidak ada di daftar', fr: 'Hors liste' },
  'staff.courierName': {
    en: 'Courier / supplier name',
    id: 'Nama kurir / pemasok',
    fr: 'Nom du livreur / fournisseur',
  },
  'staff.deliveryRef': { en: 'Delivery reference', id: 'No. surat jalan', fr: 'Référence de livraison' },
  'staff.receptionPhotos': { en: 'Receiving photos', id: 'Foto penerimaan', fr: 'Photos de réception' },

  // Problems of a delivery
  'staff.reportIssue': { en: '＋ Report an issue', id: '＋ Laporkan masalah', fr: '＋ Signaler un problème' },
  'staff.issueType': { en: 'Issue type', id: 'Jenis masalah', fr: 'Type de problème' },
  'staff.issueQty': {
    en: 'Quantity affected (optional)',
    id: 'Jumlah bermasalah (opsional)',
    fr: 'Quantité concernée (facultatif)',
  },
  'staff.issueDetails': { en: 'Details', id: 'Detail', fr: 'Détails' },
  'staff.issuePhoto': { en: 'Issue photo', id: 'Foto masalah', fr: 'Photo du problème' },
  'staff.issuePhotoAlt': { en: 'Issue photo {n}', id: 'Foto masalah {n}', fr: 'Photo du problème {n}' },
  'staff.removeIssue': { en: 'Remove issue', id: 'Hapus masalah', fr: 'Retirer le problème' },

  // Stock movements, and the types they share with the problems of a delivery
  'staff.declare': { en: '＋ Report', id: '＋ Lapor', fr: '＋ Déclarer' },
  'staff.opType': { en: 'Movement type', id: 'Jenis mutasi', fr: 'Type de mouvement' },
  'staff.notSpecified': { en: 'Not specified', id: 'Tidak ditentukan', fr: 'Non précisé' },
  'staff.type.breakage': { en: 'Breakage', id: 'Pecah', fr: 'Casse' },
  'staff.type.loss': { en: 'Loss', id: 'Hilang', fr: 'Perte' },
  'staff.type.expired': { en: 'Expired product', id: 'Produk kedaluwarsa', fr: 'Produit périmé' },
  'staff.type.internal_use': { en: 'Internal use', id: 'Pakai sendiri', fr: 'Usage interne' },
  'staff.type.supplier_return': { en: 'Supplier return', id: 'Retur ke pemasok', fr: 'Retour fournisseur' },
  'staff.type.missing': { en: 'Missing', id: 'Kurang', fr: 'Manquant' },
  'staff.type.surplus': { en: 'Surplus', id: 'Kelebihan', fr: 'Excédent' },
  'staff.type.damaged': { en: 'Damaged', id: 'Rusak', fr: 'Abîmé' },
  'staff.type.wrong_item': { en: 'Wrong item', id: 'Salah produk', fr: 'Mauvais article' },
  'staff.type.expiry': { en: 'Expiry date', id: 'Tanggal kedaluwarsa', fr: 'Date de péremption' },
  'staff.type.price_mismatch': { en: 'Price mismatch', id: 'Harga tidak sesuai', fr: 'Écart de prix' },

  // Photos
  'staff.photosProof': { en: 'Photos / proof', id: 'Foto / bukti', fr: 'Photos / preuves' },
  'staff.photoAlt': { en: 'Proof {n}', id: 'Bukti {n}', fr: 'Preuve {n}' },
  'staff.takePhoto': { en: 'Take / choose a photo', id: 'Ambil / pilih foto', fr: 'Prendre / choisir une photo' },
  'staff.removePhoto': { en: 'Remove photo {n}', id: 'Hapus foto {n}', fr: 'Retirer la photo {n}' },
  'staff.chooseImage': {
    en: 'Choose an image for the proof.',
    id: 'Pilih gambar untuk bukti.',
    fr: 'Choisissez une image pour la preuve.',
  },
  'staff.photoUnreadable': {
    en: 'The photo cannot be read.',
    id: 'Foto tidak terbaca.',
    fr: 'La photo est illisible.',
  },
  'staff.photoTooLarge': {
    en: 'The photo is still too large. Take a closer photo.',
    id: 'Foto masih terlalu besar. Ambil foto lebih dekat.',
    fr: 'La photo est encore trop lourde. Prenez une photo de plus près.',
  },

  // Transfers between stores
  'staff.betweenStores': { en: 'Transfer between stores', id: 'Transfer antartoko', fr: 'Transfert entre boutiques' },
  'staff.fromStore': { en: 'From {store}', id: 'Dari {store}', fr: 'De {store}' },
  'staff.requestTransfer': { en: 'Request a transfer', id: 'Minta transfer', fr: 'Demander un transfert' },
  'staff.requestIntro': {
    en: 'Enter the quantities you need. A manager approves the request before shipping.',
    id: 'Isi jumlah yang Anda butuhkan. Manajer menyetujui permintaan sebelum dikirim.',
    fr: 'Saisissez les quantités voulues. Un responsable approuve la demande avant l’envoi.',
  },
  'staff.sourceStore': { en: 'Source store', id: 'Toko sumber', fr: 'Boutique source' },
  'staff.noSourceStore': {
    en: 'No other store can supply this transfer.',
    id: 'Tidak ada toko lain yang dapat memasok transfer ini.',
    fr: 'Aucune autre boutique ne peut fournir ce transfert.',
  },
  'staff.approve': { en: 'Approve', id: 'Setujui', fr: 'Approuver' },
  'staff.approveTransfer': { en: 'Approve the transfer', id: 'Setujui transfer', fr: 'Approuver le transfert' },
  'staff.approveDefault': {
    en: 'Requested quantities are approved by default. Reduce them if needed.',
    id: 'Jumlah yang diminta langsung disetujui. Kurangi jika perlu.',
    fr: 'Les quantités demandées sont approuvées par défaut. Réduisez-les si besoin.',
  },
  'staff.approveHidden': {
    en: 'Requested quantities are not available on this till right now: the server will approve them as requested. To reduce them, approve while online.',
    id: 'Jumlah yang diminta sedang tidak tersedia di kasir ini: server akan menyetujuinya sesuai permintaan. Untuk menguranginya, setujui saat online.',
    fr: 'Les quantités demandées ne sont pas disponibles sur cette caisse pour l’instant : le serveur les approuvera telles quelles. Pour les réduire, approuvez en ligne.',
  },
  'staff.approveRevealed': {
    en: 'Requested quantities read from the server for this approval only: they are not stored on this till. Reduce them if needed.',
    id: 'Jumlah yang diminta dibaca dari server hanya untuk persetujuan ini: tidak disimpan di kasir ini. Kurangi jika perlu.',
    fr: 'Quantités demandées lues sur le serveur pour cette seule approbation : elles ne sont pas gardées sur cette caisse. Réduisez-les si besoin.',
  },
  'staff.approveReviewDenied': {
    en: 'The server refuses to show the requested quantities on this till ({code}): only approval as requested is possible here.',
    id: 'Server menolak menampilkan jumlah yang diminta di kasir ini ({code}): di sini hanya bisa menyetujui sesuai permintaan.',
    fr: 'Le serveur refuse d’afficher les quantités demandées sur cette caisse ({code}) : ici, seule l’approbation telle quelle est possible.',
  },
  'staff.requestedQty': { en: 'Requested: {n}', id: 'Diminta: {n}', fr: 'Demandé : {n}' },
  'staff.approvedQty': { en: 'Approved: {n}', id: 'Disetujui: {n}', fr: 'Approuvé : {n}' },
  'staff.prepareShip': { en: 'Prepare and ship', id: 'Siapkan dan kirim', fr: 'Préparer et envoyer' },
  'staff.shipIntro': {
    en: 'Enter what you actually put in the package.',
    id: 'Isi yang benar-benar Anda masukkan ke paket.',
    fr: 'Saisissez ce que vous mettez réellement dans le colis.',
  },
  'staff.confirmShipment': { en: 'Confirm shipment', id: 'Konfirmasi pengiriman', fr: 'Valider l’envoi' },
  'staff.onlySourceShips': {
    en: 'Only the source store can ship this transfer.',
    id: 'Hanya toko sumber yang dapat mengirim transfer ini.',
    fr: 'Seule la boutique source peut envoyer ce transfert.',
  },
  'staff.countReceivedTransfer': {
    en: 'Count the received transfer',
    id: 'Hitung transfer yang diterima',
    fr: 'Compter le transfert reçu',
  },
  'staff.onlyDestinationReceives': {
    en: 'Only the destination store can receive this transfer.',
    id: 'Hanya toko tujuan yang dapat menerima transfer ini.',
    fr: 'Seule la boutique de destination peut recevoir ce transfert.',
  },
  'staff.transferNotFound': {
    en: 'This transfer cannot be found.',
    id: 'Transfer ini tidak ditemukan.',
    fr: 'Ce transfert est introuvable.',
  },
  'staff.transferTracking': { en: 'Transfer tracking', id: 'Lacak transfer', fr: 'Suivi du transfert' },
  'staff.discrepancyReported': {
    en: 'Difference reported at receiving',
    id: 'Selisih dilaporkan saat penerimaan',
    fr: 'Écart signalé à la réception',
  },
  'staff.transferDiscrepancy': {
    en: 'Difference between shipment and receipt. It is kept as is for review.',
    id: 'Ada selisih antara pengiriman dan penerimaan. Selisih disimpan apa adanya untuk diperiksa.',
    fr: 'Écart entre l’envoi et la réception. Il est gardé tel quel pour vérification.',
  },
  'staff.col.requested': { en: 'Requested', id: 'Diminta', fr: 'Demandé' },
  'staff.col.approved': { en: 'Approved', id: 'Disetujui', fr: 'Approuvé' },
  'staff.col.shipped': { en: 'Shipped', id: 'Dikirim', fr: 'Expédié' },
  'staff.col.difference': { en: 'Difference', id: 'Selisih', fr: 'Écart' },
  'staff.cancelTransfer': { en: 'Cancel the transfer', id: 'Batalkan transfer', fr: 'Annuler le transfert' },
  'staff.cancelTransferTitle': {
    en: 'Cancel this transfer?',
    id: 'Batalkan transfer ini?',
    fr: 'Annuler ce transfert ?',
  },
  'staff.cancelTransferNotice': {
    en: 'A transfer already shipped returns the stock to the source store.',
    id: 'Transfer yang sudah dikirim mengembalikan stok ke toko sumber.',
    fr: 'Un transfert déjà envoyé rend le stock à la boutique source.',
  },

  // Sending a report
  'staff.partial.count': {
    en: '{done} / {total} items counted. Send now? Empty lines are not sent.',
    id: '{done} / {total} produk dihitung. Kirim sekarang? Baris kosong tidak dikirim.',
    fr: '{done} / {total} articles comptés. Envoyer maintenant ? Les lignes vides ne partent pas.',
  },
  'staff.partial.lines': {
    en: '{done} / {total} lines filled. Send now? Empty lines are not sent.',
    id: '{done} / {total} baris terisi. Kirim sekarang? Baris kosong tidak dikirim.',
    fr: '{done} / {total} lignes remplies. Envoyer maintenant ? Les lignes vides ne partent pas.',
  },
  'staff.partial.back': { en: 'Keep going', id: 'Lanjut mengisi', fr: 'Continuer la saisie' },
  'staff.partial.send': { en: 'Send', id: 'Kirim', fr: 'Envoyer' },
  'staff.toast.reportSaved': {
    en: 'Report saved. It will be sent at the next sync.',
    id: 'Laporan disimpan. Akan dikirim saat sinkronisasi berikutnya.',
    fr: 'Déclaration enregistrée. Elle partira à la prochaine synchronisation.',
  },
  'staff.toast.approvalSent': {
    en: 'Approval sent: the server applies it at sync.',
    id: 'Persetujuan dikirim: server menerapkannya saat sinkronisasi.',
    fr: 'Approbation envoyée : le serveur l’applique à la synchronisation.',
  },
  'staff.toast.transferApproved': { en: 'Transfer approved.', id: 'Transfer disetujui.', fr: 'Transfert approuvé.' },
  'staff.toast.transferCancelled': { en: 'Transfer cancelled.', id: 'Transfer dibatalkan.', fr: 'Transfert annulé.' },

  // What a report still lacks
  'staff.err.atLeastOne': {
    en: 'Enter at least one quantity you actually found.',
    id: 'Isi minimal satu jumlah yang benar-benar Anda temukan.',
    fr: 'Saisissez au moins une quantité réellement constatée.',
  },
  'staff.err.nonNegative': {
    en: 'Quantities must be zero or positive numbers.',
    id: 'Jumlah harus angka nol atau lebih.',
    fr: 'Les quantités doivent être des nombres positifs ou nuls.',
  },
  'staff.err.duplicateLine': {
    en: 'An item appears twice. Combine the quantities on one line.',
    id: 'Ada produk yang muncul dua kali. Gabungkan jumlahnya di satu baris.',
    fr: 'Un article apparaît deux fois. Regroupez les quantités sur une ligne.',
  },
  'staff.err.receptionPhoto': {
    en: 'Add a receiving photo before sending.',
    id: 'Tambahkan foto penerimaan sebelum mengirim.',
    fr: 'Ajoutez une photo de réception avant l’envoi.',
  },
  'staff.err.issuePhoto': {
    en: 'Add a photo for each reported issue.',
    id: 'Tambahkan foto untuk setiap masalah yang dilaporkan.',
    fr: 'Ajoutez une photo pour chaque problème signalé.',
  },
  'staff.err.maxPhotos': {
    en: 'Ten photos maximum per proof.',
    id: 'Maksimal sepuluh foto per bukti.',
    fr: 'Dix photos maximum par preuve.',
  },
  'staff.err.chooseOpType': {
    en: 'Choose a configured movement type.',
    id: 'Pilih jenis mutasi yang tersedia.',
    fr: 'Choisissez un type de mouvement configuré.',
  },
  'staff.err.removedAboveZero': {
    en: 'Enter a removed quantity above zero.',
    id: 'Isi jumlah dikeluarkan di atas nol.',
    fr: 'Saisissez une quantité retirée supérieure à zéro.',
  },
  'staff.err.reasonRequired': {
    en: 'Give the reason for this movement.',
    id: 'Isi alasan mutasi ini.',
    fr: 'Indiquez le motif de ce mouvement.',
  },
  'staff.err.noteRequired': {
    en: 'Add a note for this movement type.',
    id: 'Tambahkan catatan untuk jenis mutasi ini.',
    fr: 'Ajoutez une note pour ce type de mouvement.',
  },
  'staff.err.photoRequired': {
    en: 'Add a photo for this movement type.',
    id: 'Tambahkan foto untuk jenis mutasi ini.',
    fr: 'Ajoutez une photo pour ce type de mouvement.',
  },
  'staff.err.wantedAboveZero': {
    en: 'Enter a needed quantity above zero.',
    id: 'Isi jumlah dibutuhkan di atas nol.',
    fr: 'Saisissez une quantité voulue supérieure à zéro.',
  },
  'staff.err.approvalAboveRequest': {
    en: 'An approved quantity cannot exceed the requested quantity.',
    id: 'Jumlah yang disetujui tidak boleh melebihi jumlah yang diminta.',
    fr: 'Une quantité approuvée ne peut pas dépasser la quantité demandée.',
  },
  'staff.err.approvePositive': {
    en: 'Approve at least one quantity above zero.',
    id: 'Setujui minimal satu jumlah di atas nol.',
    fr: 'Approuvez au moins une quantité supérieure à zéro.',
  },
  'staff.err.shipAtLeastOne': {
    en: 'Enter at least one item actually shipped.',
    id: 'Isi minimal satu produk yang benar-benar dikirim.',
    fr: 'Saisissez au moins un article réellement envoyé.',
  },

  // Reviewing reports
  'staff.toReview': { en: 'Documents to review', id: 'Dokumen perlu diperiksa', fr: 'Documents à vérifier' },
  'staff.reportsToReview': { en: 'Reports to review', id: 'Laporan perlu diperiksa', fr: 'Déclarations à vérifier' },
  'staff.reportNotFound': {
    en: 'This report cannot be found.',
    id: 'Laporan ini tidak ditemukan.',
    fr: 'Cette déclaration est introuvable.',
  },
  'staff.reportOtherMember': {
    en: 'This report belongs to another team member.',
    id: 'Laporan ini milik anggota tim lain.',
    fr: 'Cette déclaration appartient à un autre membre de l’équipe.',
  },
  'staff.review.check': { en: 'Review', id: 'Periksa', fr: 'Vérifier' },
  'staff.applyReview': { en: 'Approve and apply', id: 'Setujui dan terapkan', fr: 'Approuver et appliquer' },
  'staff.reject': { en: 'Reject', id: 'Tolak', fr: 'Refuser' },
  'staff.review.total': {
    en: 'Total difference {units} · {value}',
    id: 'Total selisih {units} · {value}',
    fr: 'Écart total {units} · {value}',
  },
  'staff.review.linesOff': {
    en: { one: '{count} of {total} items differs', other: '{count} of {total} items differ' },
    id: '{count} dari {total} produk berselisih',
    fr: { one: '{count} article sur {total} en écart', other: '{count} articles sur {total} en écart' },
  },
  'staff.review.expected': { en: 'Expected', id: 'Seharusnya', fr: 'Attendu' },
  'staff.review.counted': { en: 'Counted', id: 'Terhitung', fr: 'Compté' },
  'staff.review.difference': { en: 'Difference', id: 'Selisih', fr: 'Écart' },
  'staff.review.atCost': { en: 'At cost', id: 'Menurut HPP', fr: 'Au coût' },
  'staff.review.after': {
    en: 'New stock {applied} · now {current} ({moves} since the count)',
    id: 'Stok baru {applied} · sekarang {current} ({moves} sejak dihitung)',
    fr: 'Nouveau stock {applied} · actuel {current} ({moves} depuis le comptage)',
  },
  'staff.review.hint': {
    en: 'Expected = system stock when the item was counted. Approving sets the new stock, sales after the count included.',
    id: 'Seharusnya = stok sistem saat produk dihitung. Persetujuan menetapkan stok baru, termasuk penjualan setelah dihitung.',
    fr: 'Attendu = stock du système au moment du comptage. L’approbation fixe le nouveau stock, ventes après le comptage comprises.',
  },
  'staff.countPlaces': {
    en: 'Somebody has counted here already. Name your place: what is found in several places adds up.',
    id: 'Sudah ada yang menghitung di sini. Tulis lokasi Anda: barang di beberapa lokasi dijumlahkan.',
    fr: 'Quelqu’un a déjà compté ici. Nommez votre endroit : ce qui se trouve à plusieurs endroits s’additionne.',
  },
  'staff.review.elsewhere': {
    en: 'including {n} by {who}',
    id: 'termasuk {n} hitungan {who}',
    fr: 'dont {n} par {who}',
  },
  'staff.review.replaced': {
    en: 'instead of {n} by {who}',
    id: 'menggantikan {n} hitungan {who}',
    fr: 'au lieu de {n} par {who}',
  },
  'staff.review.belowZero': {
    en: 'More was sold since than was counted: {names}. Adjust their stock first, or have them counted again.',
    id: 'Yang terjual sejak itu lebih banyak dari hitungan: {names}. Sesuaikan dulu stoknya, atau minta hitung ulang.',
    fr: 'Il s’en est vendu depuis plus qu’il n’en a été compté : {names}. Ajustez d’abord leur stock ou faites-les recompter.',
  },
  'staff.review.countedSince': {
    en: 'A later count has already seen these goods: approving this changes no quantity of theirs.',
    id: 'Hitungan yang lebih baru sudah mencakup barang ini: menyetujuinya tidak mengubah jumlahnya.',
    fr: 'Un comptage plus récent a déjà vu ces articles : approuver ne change pas leur quantité.',
  },
  'staff.review.receivedSince': {
    en: 'Already received of this order: {papers}. Approve only if this is another delivery.',
    id: 'PO ini sudah ada penerimaannya: {papers}. Setujui hanya kalau ini kiriman lain.',
    fr: 'Déjà réceptionné pour cette commande : {papers}. N’approuvez que s’il s’agit d’une autre livraison.',
  },
  'staff.reviewApplyTitle': {
    en: 'Approve this report?',
    id: 'Setujui laporan ini?',
    fr: 'Approuver cette déclaration ?',
  },
  'staff.reviewApplyNotice': {
    en: 'Stock will be updated with the reported quantities.',
    id: 'Stok akan diperbarui dengan jumlah yang dilaporkan.',
    fr: 'Le stock sera mis à jour avec les quantités déclarées.',
  },
  'staff.reviewRejectTitle': { en: 'Reject this report', id: 'Tolak laporan ini', fr: 'Refuser cette déclaration' },
  'staff.rejectReason': {
    en: 'Rejection reason (required)',
    id: 'Alasan penolakan (wajib)',
    fr: 'Motif du refus (obligatoire)',
  },
  'staff.err.explainReject': {
    en: 'Explain why the report is rejected.',
    id: 'Jelaskan mengapa laporan ditolak.',
    fr: 'Expliquez pourquoi la déclaration est refusée.',
  },
  'staff.comment': { en: 'Comment', id: 'Komentar', fr: 'Commentaire' },
  'staff.toast.decision': { en: 'Decision saved.', id: 'Keputusan disimpan.', fr: 'Décision enregistrée.' },

  // Preparing a count session
  'staff.createSession': { en: 'Create a session', id: 'Buat sesi', fr: 'Créer une session' },
  'staff.newSessionTitle': {
    en: 'Create a count session',
    id: 'Buat sesi hitung',
    fr: 'Créer une session de comptage',
  },
  'staff.sessionName': { en: 'Session name', id: 'Nama sesi', fr: 'Nom de la session' },
  'staff.categoryToCount': { en: 'Category to count', id: 'Kategori yang dihitung', fr: 'Catégorie à compter' },
  'staff.wholeCatalog': { en: 'Whole catalog', id: 'Seluruh katalog', fr: 'Tout le catalogue' },
  'staff.assignTo': { en: 'Assign to', id: 'Tugaskan ke', fr: 'Attribuer à' },
  'staff.wholeTeam': { en: 'Whole team', id: 'Seluruh tim', fr: 'Toute l’équipe' },
  'staff.excludeFirst': {
    en: 'Exclude the first counter',
    id: 'Kecualikan penghitung pertama',
    fr: 'Écarter le premier compteur',
  },
  'staff.noExclusion': { en: 'No exclusion', id: 'Tanpa pengecualian', fr: 'Personne' },
  'staff.err.excludeOnlyRecount': {
    en: 'Excluding the first counter only applies to a recount.',
    id: 'Mengecualikan penghitung pertama hanya berlaku untuk hitung ulang.',
    fr: 'Écarter le premier compteur ne vaut que pour un recomptage.',
  },
  'staff.instructions': { en: 'Instructions', id: 'Petunjuk', fr: 'Consignes' },
  'staff.toast.sessionCreated': { en: 'Session created.', id: 'Sesi dibuat.', fr: 'Session créée.' },

  // Announcing a delivery
  'staff.announceDelivery': { en: 'Announce a delivery', id: 'Jadwalkan kiriman', fr: 'Annoncer une livraison' },
  'staff.supplierName': { en: 'Supplier name', id: 'Nama pemasok', fr: 'Nom du fournisseur' },
  'staff.reference': { en: 'Reference', id: 'Referensi', fr: 'Référence' },
  'staff.expectedDate': { en: 'Expected date', id: 'Perkiraan tanggal tiba', fr: 'Date prévue' },
  'staff.err.orderedNonNegative': {
    en: 'Ordered quantities must be zero or positive numbers.',
    id: 'Jumlah yang dipesan harus angka nol atau lebih.',
    fr: 'Les quantités commandées doivent être des nombres positifs ou nuls.',
  },
  'staff.err.expectedAtLeastOne': {
    en: 'Enter at least one expected item.',
    id: 'Isi minimal satu produk yang ditunggu.',
    fr: 'Saisissez au moins un article attendu.',
  },
  'staff.err.duplicateItem': {
    en: 'An item appears twice.',
    id: 'Ada produk yang muncul dua kali.',
    fr: 'Un article apparaît deux fois.',
  },
  'staff.toast.deliveryAnnounced': { en: 'Delivery announced.', id: 'Kiriman dijadwalkan.', fr: 'Livraison annoncée.' },

  // Team rules
  'staff.teamRules': { en: 'Team rules', id: 'Aturan tim', fr: 'Règles de l’équipe' },
  'staff.cfg.stockOpsEnabled': { en: 'Stock reports', id: 'Laporan mutasi stok', fr: 'Déclarations de stock' },
  'staff.cfg.inventoryEnabled': { en: 'Stock counts', id: 'Hitung stok', fr: 'Comptages' },
  'staff.cfg.receptionEnabled': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'staff.cfg.transfersEnabled': { en: 'Transfers', id: 'Transfer stok', fr: 'Transferts' },
  'staff.cfg.activityEnabled': { en: 'Personal activity', id: 'Aktivitas pribadi', fr: 'Activité personnelle' },
  'staff.cfg.freeCountEnabled': { en: 'Free counts', id: 'Hitung bebas', fr: 'Comptages libres' },
  'staff.cfg.recountEnabled': { en: 'Recounts', id: 'Hitung ulang', fr: 'Recomptages' },
  'staff.cfg.freeReceptionEnabled': {
    en: 'Unannounced receiving',
    id: 'Penerimaan tanpa jadwal',
    fr: 'Réception non annoncée',
  },
  'staff.cfg.receptionPhotoRequired': {
    en: 'Receiving photo required',
    id: 'Foto penerimaan wajib',
    fr: 'Photo de réception obligatoire',
  },
  'staff.cfg.transfersRequireApproval': {
    en: 'Transfer approval',
    id: 'Persetujuan transfer',
    fr: 'Approbation des transferts',
  },
  'staff.cfg.activityLoginAlert': {
    en: 'Task alert at login',
    id: 'Pemberitahuan tugas saat masuk',
    fr: 'Alerte de tâches à la connexion',
  },
  'staff.proofPerMovement': { en: 'Proof per movement', id: 'Bukti per mutasi', fr: 'Preuves par mouvement' },
  'staff.photo': { en: 'Photo', id: 'Foto', fr: 'Photo' },
  'staff.policy.required': { en: 'Required', id: 'Wajib', fr: 'Obligatoire' },
  'staff.policy.optional': { en: 'Optional', id: 'Opsional', fr: 'Facultatif' },
  'staff.policy.hidden': { en: 'Hidden', id: 'Disembunyikan', fr: 'Masqué' },
  'staff.suggestedReasons': {
    en: 'Suggested reasons (one per line)',
    id: 'Saran alasan (satu per baris)',
    fr: 'Motifs proposés (un par ligne)',
  },
  'staff.toast.rulesUpdated': { en: 'Rules updated.', id: 'Aturan diperbarui.', fr: 'Règles mises à jour.' },

  // A member's shops and roles
  'staff.storesTitle': { en: 'Shops', id: 'Toko', fr: 'Boutiques' },
  'staff.storesHelp': {
    en: 'None selected = every shop. A till bound to another shop refuses their PIN.',
    id: 'Tidak ada yang dipilih = semua toko. Kasir yang terhubung ke toko lain menolak PIN-nya.',
    fr: 'Aucune cochée = toutes les boutiques. Une caisse liée à une autre boutique refuse son code PIN.',
  },
  'staff.storeRoles.title': { en: 'Role per shop', id: 'Peran per toko', fr: 'Rôle par boutique' },
  'staff.storeRoles.help': {
    en: "A shop's own role replaces the main role on that shop's tills and in its dashboard. The dashboard only shows the shops where that role is manager or owner.",
    id: 'Peran khusus toko menggantikan peran utama di kasir dan dashboard toko itu. Dashboard hanya menampilkan toko tempat perannya manajer atau pemilik.',
    fr: 'Le rôle propre à une boutique remplace le rôle principal sur ses caisses et dans son tableau de bord. Le tableau de bord ne montre que les boutiques où ce rôle est responsable ou propriétaire.',
  },
  'staff.storeRoles.default': { en: 'Main role ({role})', id: 'Peran utama ({role})', fr: 'Rôle principal ({role})' },
  'staff.storeRoles.same': {
    en: '{role} in all their shops',
    id: '{role} di setiap toko tempatnya bekerja',
    fr: '{role} dans toutes ses boutiques',
  },
  'staff.storeRoles.saved': {
    en: 'Roles per shop of {name} saved.',
    id: 'Peran per toko {name} disimpan.',
    fr: 'Rôles par boutique de {name} enregistrés.',
  },

  // A member's dashboard password
  'staff.password.title': {
    en: 'Dashboard password',
    id: 'Kata sandi dashboard',
    fr: 'Mot de passe du tableau de bord',
  },
  'staff.password.intro': {
    en: 'This password opens the dashboard in the browser. It stays on the server: never on a till nor in a backup. Changing it closes every session of this member.',
    id: 'Kata sandi ini membuka dashboard di browser. Hanya disimpan di server: tidak pernah di kasir atau di cadangan. Menggantinya menutup semua sesi anggota ini.',
    fr: 'Ce mot de passe ouvre le tableau de bord dans le navigateur. Il reste sur le serveur : jamais sur une caisse ni dans une sauvegarde. Le changer ferme toutes les sessions de ce membre.',
  },
  'staff.password.unknown': {
    en: 'Account sign-in (10 characters minimum)',
    id: 'Masuk dengan akun (minimal 10 karakter)',
    fr: 'Connexion au compte (10 caractères minimum)',
  },
  'staff.password.set': { en: 'Set on {date}', id: 'Dibuat {date}', fr: 'Défini le {date}' },
  'staff.password.emailHelp': {
    en: 'Signs in to the dashboard, together with the password.',
    id: 'Dipakai untuk masuk ke dashboard, bersama kata sandi.',
    fr: 'Sert à se connecter au tableau de bord, avec le mot de passe.',
  },
  'staff.password.emailTaken': {
    en: '{name} signs in with this e-mail already.',
    id: '{name} sudah memakai email ini untuk masuk.',
    fr: '{name} se connecte déjà avec cet e-mail.',
  },
  'staff.password.unset': {
    en: 'Not set: this member cannot sign in to the dashboard',
    id: 'Belum dibuat: anggota ini tidak dapat masuk ke dashboard',
    fr: 'Non défini : ce membre ne peut pas se connecter au tableau de bord',
  },
  'staff.password.current': { en: 'Current password', id: 'Kata sandi saat ini', fr: 'Mot de passe actuel' },
  'staff.password.new': { en: 'New password', id: 'Kata sandi baru', fr: 'Nouveau mot de passe' },
  'staff.password.newHelp': {
    en: '10 characters minimum. A phrase of several words is easier to remember.',
    id: 'Minimal 10 karakter. Rangkaian beberapa kata lebih mudah diingat.',
    fr: '10 caractères minimum. Une phrase de plusieurs mots est plus facile à retenir.',
  },
  'staff.password.confirm': {
    en: 'Confirm the password',
    id: 'Konfirmasi kata sandi',
    fr: 'Confirmer le mot de passe',
  },
  'staff.password.mismatch': {
    en: 'The two passwords differ.',
    id: 'Kedua kata sandi berbeda.',
    fr: 'Les deux mots de passe diffèrent.',
  },
  'staff.password.offline': {
    en: 'A connection to the server is needed to set a password.',
    id: 'Perlu koneksi ke server untuk membuat kata sandi.',
    fr: 'Une connexion au serveur est nécessaire pour définir un mot de passe.',
  },
  'staff.password.saved': {
    en: 'Password saved: the sessions of {name} are closed.',
    id: 'Kata sandi disimpan: semua sesi {name} ditutup.',
    fr: 'Mot de passe enregistré : les sessions de {name} sont fermées.',
  },

  // Tasks in the team's own pages
  'staff.doTask': { en: 'Do the task', id: 'Kerjakan tugas', fr: 'Faire la tâche' },
  'staff.describeTask': {
    en: 'Describe what was done.',
    id: 'Jelaskan apa yang sudah dikerjakan.',
    fr: 'Décrivez ce qui a été fait.',
  },
  'staff.due': { en: 'Due: {date}', id: 'Tenggat: {date}', fr: 'Échéance : {date}' },
  'staff.taskNotFound': {
    en: 'This task cannot be found.',
    id: 'Tugas ini tidak ditemukan.',
    fr: 'Cette tâche est introuvable.',
  },

  // The manager's list of tasks
  'tasks.new': { en: 'New task', id: 'Tugas baru', fr: 'Nouvelle tâche' },
  'tasks.newMember': { en: 'Member', id: 'Anggota', fr: 'Membre' },
  'tasks.todo': { en: 'To do', id: 'Belum selesai', fr: 'À faire' },
  'tasks.done': { en: 'Done', id: 'Selesai', fr: 'Terminée' },
  'tasks.complete': { en: 'Complete', id: 'Selesaikan', fr: 'Terminer' },
  'tasks.empty': {
    en: 'All tasks in one place',
    id: 'Semua tugas di satu tempat',
    fr: 'Toutes les tâches au même endroit',
  },
  'tasks.emptyHint': {
    en: 'Add a task and assign it to a staff member.',
    id: 'Tambahkan tugas dan berikan kepada karyawan.',
    fr: 'Ajoutez une tâche et attribuez-la à un membre de l’équipe.',
  },

  // Writing and completing a task
  'task.newTitle': { en: 'New task', id: 'Tugas baru', fr: 'Nouvelle tâche' },
  'task.detailTitle': { en: 'Task details', id: 'Detail tugas', fr: 'Détails de la tâche' },
  'task.title': { en: 'Title', id: 'Judul', fr: 'Titre' },
  'task.assignee': { en: 'Assigned to', id: 'Ditugaskan ke', fr: 'Attribuée à' },
  'task.due': { en: 'Due date', id: 'Tenggat', fr: 'Échéance' },
  'task.saved': { en: 'Task saved.', id: 'Tugas disimpan.', fr: 'Tâche enregistrée.' },
  'task.completeTitle': { en: 'Complete task', id: 'Selesaikan tugas', fr: 'Terminer la tâche' },
  'task.completionNote': { en: 'Completion note', id: 'Catatan penyelesaian', fr: 'Note de fin' },
  'task.completeSubmit': { en: 'Mark as done', id: 'Tandai selesai', fr: 'Marquer comme terminée' },
  'task.completed': { en: 'Task completed.', id: 'Tugas selesai.', fr: 'Tâche terminée.' },

  // What waits to be sent
  'syncStatus.type.task.save': { en: 'Task', id: 'Tugas', fr: 'Tâche' },
  'syncStatus.type.task.complete': { en: 'Task done', id: 'Tugas selesai', fr: 'Tâche terminée' },
  'syncStatus.type.staff.count.submit': { en: 'Stock count', id: 'Stok opname', fr: 'Comptage de stock' },
  'syncStatus.type.staff.delivery.submit': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'syncStatus.type.staff.stockop.submit': { en: 'Stock movement', id: 'Mutasi stok', fr: 'Mouvement de stock' },
  'syncStatus.type.staff.transfer.request': {
    en: 'Transfer request',
    id: 'Permintaan transfer',
    fr: 'Demande de transfert',
  },
  'syncStatus.type.staff.transfer.approve': {
    en: 'Transfer approval',
    id: 'Persetujuan transfer',
    fr: 'Approbation de transfert',
  },
  'syncStatus.type.staff.transfer.ship': { en: 'Shipment', id: 'Pengiriman', fr: 'Expédition' },
  'syncStatus.type.staff.transfer.receive': { en: 'Transfer received', id: 'Transfer diterima', fr: 'Transfert reçu' },
  'syncStatus.type.staff.transfer.cancel': {
    en: 'Transfer cancelled',
    id: 'Transfer dibatalkan',
    fr: 'Transfert annulé',
  },
  'syncStatus.type.staff.document.review': {
    en: 'Decision on a report',
    id: 'Keputusan atas laporan',
    fr: 'Décision sur une déclaration',
  },
  'syncStatus.type.staff.task.complete': { en: 'Task done', id: 'Tugas selesai', fr: 'Tâche terminée' },
  'syncStatus.type.staff.count.session': { en: 'Count session', id: 'Sesi hitung', fr: 'Session de comptage' },
  'syncStatus.type.staff.delivery.expect': {
    en: 'Delivery announcement',
    id: 'Jadwal kiriman',
    fr: 'Annonce de livraison',
  },
  'syncStatus.type.staff.config.update': { en: 'Team rules', id: 'Aturan tim', fr: 'Règles de l’équipe' },
  'syncStatus.type.staff.*': { en: 'Staff report', id: 'Laporan karyawan', fr: 'Déclaration de l’équipe' },
} satisfies TextRows
