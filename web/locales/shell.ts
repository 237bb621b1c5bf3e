import type { TextRows } from '../../shared/core/texts.ts'

/** What stands around every page: navigation, top bar, notices, sync sheet, backups and the app's own dialogs. */
export const shell = {
  // Start of the app
  'app.title': { en: 'Tobrena POS · Console', id: 'Tobrena POS · Konsol', fr: 'Tobrena POS · Console' },
  'boot.loading': {
    en: 'Loading your workspace…',
    id: 'Memuat ruang kerja Anda…',
    fr: 'Chargement de votre espace…',
  },
  'pages.loadFailed': {
    en: 'This page did not load',
    id: 'Halaman ini gagal dimuat',
    fr: 'Cette page ne s’est pas chargée',
  },
  'pages.loadFailedHint': {
    en: 'Check the connection, then try again. Nothing was lost.',
    id: 'Periksa koneksi, lalu coba lagi. Tidak ada data yang hilang.',
    fr: 'Vérifiez la connexion, puis réessayez. Rien n’est perdu.',
  },
  'boot.retry': { en: 'Try again', id: 'Coba lagi', fr: 'Réessayer' },
  'boot.storageTitle': {
    en: 'Local storage unavailable',
    id: 'Penyimpanan lokal tidak tersedia',
    fr: 'Stockage local indisponible',
  },
  'boot.storageHelp': {
    en: 'Sales are blocked to avoid any data loss. Check the storage space and browser permissions, then reload the page.',
    id: 'Penjualan diblokir agar tidak ada data yang hilang. Periksa ruang penyimpanan dan izin browser, lalu muat ulang halaman.',
    fr: 'Les ventes sont bloquées pour éviter toute perte de données. Vérifiez l’espace de stockage et les autorisations du navigateur, puis rechargez la page.',
  },

  // Refusals before anything is recorded
  'app.busy': {
    en: 'Another operation is in progress. Try again in a moment.',
    id: 'Operasi lain sedang berjalan. Coba lagi sebentar lagi.',
    fr: 'Une autre opération est en cours. Réessayez dans un instant.',
  },
  'app.grantExpired': {
    en: 'Your access has expired. Sign in online with your PIN.',
    id: 'Akses Anda sudah kedaluwarsa. Masuk secara online dengan PIN Anda.',
    fr: 'Votre accès a expiré. Connectez-vous en ligne avec votre code PIN.',
  },
  'app.pinRequired': {
    en: 'Sign in a staff member with their PIN to start.',
    id: 'Karyawan harus masuk dengan PIN untuk mulai.',
    fr: 'Un membre de l’équipe doit se connecter avec son code PIN pour commencer.',
  },
  'app.needsServer': {
    en: 'This decision needs a connection to the server.',
    id: 'Keputusan ini memerlukan koneksi ke server.',
    fr: 'Cette décision demande une connexion au serveur.',
  },
  'app.tooLarge': {
    en: 'This operation is too large to sync. Remove some photos and try again.',
    id: 'Operasi ini terlalu besar untuk disinkronkan. Hapus beberapa foto, lalu coba lagi.',
    fr: 'Cette opération est trop lourde pour être synchronisée. Retirez des photos, puis réessayez.',
  },
  'action.roleDenied': {
    en: 'Your role does not allow this access.',
    id: 'Peran Anda tidak mengizinkan akses ini.',
    fr: 'Votre rôle ne permet pas cet accès.',
  },

  // Navigation: sections, entries that hold several pages, and the bars themselves
  'nav.aria': { en: 'Main navigation', id: 'Navigasi utama', fr: 'Navigation principale' },
  'nav.tabBar': { en: 'Main pages', id: 'Halaman utama', fr: 'Pages principales' },
  'nav.more': { en: 'More', id: 'Lainnya', fr: 'Plus' },
  'nav.group.operations': { en: 'OPERATIONS', id: 'OPERASIONAL', fr: 'OPÉRATIONS' },
  'nav.group.mine': { en: 'MY SPACE', id: 'RUANG SAYA', fr: 'MON ESPACE' },
  'nav.group.management': { en: 'MANAGEMENT', id: 'MANAJEMEN', fr: 'GESTION' },
  'nav.family.tickets': { en: 'Tickets & tables', id: 'Pesanan & meja', fr: 'Tickets et tables' },
  'nav.family.stock': { en: 'Stock', id: 'Stok', fr: 'Stock' },
  'nav.family.team': { en: 'Team', id: 'Tim', fr: 'Équipe' },
  'nav.family.availability': { en: 'Availability', id: 'Ketersediaan', fr: 'Disponibilité' },

  // Pages, each followed by its name on a phone (12 characters at most)
  'nav.pos': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'nav.short.pos': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'nav.kitchen': { en: 'Kitchen', id: 'Dapur', fr: 'Cuisine' },
  'nav.short.kitchen': { en: 'Kitchen', id: 'Dapur', fr: 'Cuisine' },
  'nav.tickets': { en: 'Open tickets', id: 'Pesanan tersimpan', fr: 'Tickets ouverts' },
  'nav.short.tickets': { en: 'Tickets', id: 'Tersimpan', fr: 'Tickets' },
  'nav.floor': { en: 'Floor', id: 'Denah meja', fr: 'Salle' },
  'nav.short.floor': { en: 'Floor', id: 'Denah meja', fr: 'Salle' },
  'nav.sales': { en: 'Receipts & refunds', id: 'Struk & refund', fr: 'Reçus et remboursements' },
  'nav.short.sales': { en: 'Receipts', id: 'Struk', fr: 'Reçus' },
  'nav.tab.sales': { en: 'Receipts', id: 'Struk', fr: 'Reçus' },
  'nav.printjobs': { en: 'Prints to check', id: 'Cetakan perlu dicek', fr: 'Impressions à vérifier' },
  'nav.short.printjobs': { en: 'Prints', id: 'Cetakan', fr: 'Impressions' },
  'nav.folios': { en: 'Folios', id: 'Folio', fr: 'Folios' },
  'nav.short.folios': { en: 'Folios', id: 'Folio', fr: 'Folios' },
  'nav.orders': { en: 'Orders', id: 'Pesanan', fr: 'Commandes' },
  'nav.short.orders': { en: 'Orders', id: 'Pesanan', fr: 'Commandes' },
  'nav.shifts': { en: 'Shifts', id: 'Shift kasir', fr: 'Sessions de caisse' },
  'nav.short.shifts': { en: 'Shifts', id: 'Shift', fr: 'Sessions' },
  'nav.inventory': { en: 'Stock levels', id: 'Jumlah stok', fr: 'Niveaux de stock' },
  'nav.short.inventory': { en: 'Stock levels', id: 'Jumlah stok', fr: 'Stocks' },
  'nav.replenish': { en: 'Restock', id: 'Restok', fr: 'Réassort' },
  'nav.short.replenish': { en: 'Restock', id: 'Restok', fr: 'Réassort' },
  'nav.staff-counts': { en: 'Stock counts', id: 'Hitung stok', fr: 'Comptages' },
  'nav.short.staff-counts': { en: 'Counts', id: 'Hitung stok', fr: 'Comptages' },
  'nav.staff-deliveries': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'nav.short.staff-deliveries': { en: 'Receiving', id: 'Penerimaan', fr: 'Réception' },
  'nav.staff-transfers': { en: 'Transfers', id: 'Transfer stok', fr: 'Transferts' },
  'nav.short.staff-transfers': { en: 'Transfers', id: 'Transfer', fr: 'Transferts' },
  'nav.staff-stockops': { en: 'Stock movements', id: 'Mutasi stok', fr: 'Mouvements de stock' },
  'nav.short.staff-stockops': { en: 'Movements', id: 'Mutasi', fr: 'Mouvements' },
  'nav.documents': { en: 'Purchases & documents', id: 'Pembelian & dokumen', fr: 'Achats et documents' },
  'nav.short.documents': { en: 'Purchases', id: 'Pembelian', fr: 'Achats' },
  'nav.staff-activity': { en: 'My activity', id: 'Aktivitas saya', fr: 'Mon activité' },
  'nav.short.staff-activity': { en: 'My activity', id: 'Aktivitas', fr: 'Mon activité' },
  'nav.tasks': { en: 'Team & tasks', id: 'Tim & tugas', fr: 'Équipe et tâches' },
  'nav.short.tasks': { en: 'Team & tasks', id: 'Tim & tugas', fr: 'Équipe' },
  'nav.timeclock': { en: 'Timesheet', id: 'Absensi', fr: 'Pointages' },
  'nav.short.timeclock': { en: 'Timesheet', id: 'Absensi', fr: 'Pointages' },
  'nav.dashboard': { en: 'Overview', id: 'Ringkasan', fr: 'Vue d’ensemble' },
  'nav.short.dashboard': { en: 'Overview', id: 'Ringkasan', fr: 'Synthèse' },
  'nav.reports': { en: 'Reports', id: 'Laporan', fr: 'Rapports' },
  'nav.short.reports': { en: 'Reports', id: 'Laporan', fr: 'Rapports' },
  'nav.catalog': { en: 'Catalog', id: 'Katalog', fr: 'Catalogue' },
  'nav.short.catalog': { en: 'Catalog', id: 'Katalog', fr: 'Catalogue' },
  'nav.availability': {
    en: 'Availability of the day',
    id: 'Ketersediaan hari ini',
    fr: 'Disponibilité du jour',
  },
  'nav.short.availability': { en: 'Availability', id: 'Tersedia', fr: 'Dispo' },
  'nav.customers': { en: 'Customers & loyalty', id: 'Pelanggan & loyalitas', fr: 'Clients et fidélité' },
  'nav.short.customers': { en: 'Customers', id: 'Pelanggan', fr: 'Clients' },
  'nav.accounts': { en: 'Accounts and folios', id: 'Akun dan folio', fr: 'Comptes et folios' },
  'nav.short.accounts': { en: 'Accounts', id: 'Akun', fr: 'Comptes' },
  'nav.receivables': { en: 'Receivables', id: 'Piutang', fr: 'Créances' },
  'nav.short.receivables': { en: 'Receivables', id: 'Piutang', fr: 'Créances' },
  'nav.payment-review': { en: 'Payments', id: 'Pembayaran', fr: 'Paiements' },
  'nav.short.payment-review': { en: 'Payments', id: 'Pembayaran', fr: 'Paiements' },
  'nav.prepaid': { en: 'Prepaid value', id: 'Nilai prabayar', fr: 'Valeur prépayée' },
  'nav.short.prepaid': { en: 'Prepaid', id: 'Prabayar', fr: 'Prépayé' },
  'nav.service-pool': { en: 'Service charge pool', id: 'Uang servis', fr: 'Cagnotte du service' },
  'nav.short.service-pool': { en: 'Service pool', id: 'Uang servis', fr: 'Cagnotte' },
  'nav.settings': { en: 'Settings', id: 'Pengaturan', fr: 'Réglages' },
  'nav.short.settings': { en: 'Settings', id: 'Pengaturan', fr: 'Réglages' },
  'nav.integrations': { en: 'Integrations', id: 'Integrasi', fr: 'Intégrations' },
  'nav.short.integrations': { en: 'Integrations', id: 'Integrasi', fr: 'Intégrations' },
  'nav.fiscal': { en: 'Tax', id: 'Pajak', fr: 'Taxes' },
  'nav.short.fiscal': { en: 'Tax', id: 'Pajak', fr: 'Taxes' },
  'nav.device': { en: 'This device', id: 'Perangkat ini', fr: 'Cet appareil' },
  'nav.short.device': { en: 'This device', id: 'Perangkat', fr: 'Cet appareil' },

  // Badges and shortcuts beside the pages
  'nav.review': { en: 'To approve', id: 'Perlu disetujui', fr: 'À approuver' },
  'nav.reviewBadge': {
    en: { one: '{count} document to approve', other: '{count} documents to approve' },
    id: '{count} dokumen perlu disetujui',
    fr: { one: '{count} document à approuver', other: '{count} documents à approuver' },
  },
  'nav.tasksBadge': {
    en: { one: '{count} task waiting for you', other: '{count} tasks waiting for you' },
    id: '{count} tugas menunggu Anda',
    fr: { one: '{count} tâche vous attend', other: '{count} tâches vous attendent' },
  },
  'nav.directTransfer': { en: 'Direct transfer', id: 'Transfer langsung', fr: 'Transfert direct' },
  'nav.inSettings': { en: 'In Settings', id: 'Di Pengaturan', fr: 'Dans les Réglages' },

  // Top bar and drawer
  'shell.menu': { en: 'Menu', id: 'Menu', fr: 'Menu' },
  'shell.moreActions': { en: 'More actions', id: 'Tindakan lain', fr: 'Autres actions' },
  'shell.operatorMenu': { en: 'Menu of {name}', id: 'Menu {name}', fr: 'Menu de {name}' },
  'shell.change': { en: 'change', id: 'ganti', fr: 'changer' },
  'shell.help': { en: 'User guide', id: 'Panduan', fr: 'Guide d’utilisation' },
  'shell.lock': { en: 'Lock', id: 'Kunci', fr: 'Verrouiller' },
  'shell.bound': { en: 'bound', id: 'terikat', fr: 'rattachée' },
  'shell.boundTitle': {
    en: 'This till is bound to this store.',
    id: 'Kasir ini terikat ke toko ini.',
    fr: 'Cette caisse est rattachée à cette boutique.',
  },
  'shell.demoBadge': { en: 'Demo', id: 'Demo', fr: 'Démo' },
  'shell.demoSpace': { en: 'Demo space', id: 'Ruang demo', fr: 'Espace de démo' },
  'shell.demoLocal': { en: 'Demo on this device', id: 'Demo di perangkat ini', fr: 'Démo sur cet appareil' },

  // Is the work saved and sent?
  'shell.sync': { en: 'Sync', id: 'Sinkronkan', fr: 'Synchroniser' },
  'shell.syncing': { en: 'Syncing…', id: 'Menyinkronkan…', fr: 'Synchronisation…' },
  'shell.synced': { en: 'Synced', id: 'Tersinkron', fr: 'Synchronisé' },
  'shell.check': { en: 'Check sync', id: 'Cek sinkronisasi', fr: 'Synchro à vérifier' },
  'shell.syncCheck': {
    en: 'Last sync failed',
    id: 'Sinkronisasi terakhir gagal',
    fr: 'Échec de la dernière synchronisation',
  },
  'shell.pending': {
    en: { other: '{count} pending' },
    id: '{count} tertunda',
    fr: { one: '{count} en attente', other: '{count} en attente' },
  },
  'shell.onlineSaved': {
    en: 'Online · everything saved',
    id: 'Online · semua tersimpan',
    fr: 'En ligne · tout est enregistré',
  },
  'shell.offline': { en: 'Offline', id: 'Offline', fr: 'Hors ligne' },
  'shell.offlinePending': {
    en: { other: 'Offline · {count} pending' },
    id: 'Offline · {count} tertunda',
    fr: { one: 'Hors ligne · {count} en attente', other: 'Hors ligne · {count} en attente' },
  },
  'shell.offlineSaved': {
    en: 'Offline · everything saved',
    id: 'Offline · semua tersimpan',
    fr: 'Hors ligne · tout est enregistré',
  },
  'shell.offlineBanner': {
    en: 'Offline. Keep working: everything is saved on this device and sent once the connection is back.',
    id: 'Offline. Anda tetap bisa berjualan: semua disimpan di perangkat ini dan dikirim setelah koneksi kembali.',
    fr: 'Hors ligne. Continuez à travailler : tout est enregistré sur cet appareil et envoyé au retour de la connexion.',
  },

  // Till and dashboard, each leading to the other
  'surface.title': {
    en: 'This page is in the dashboard',
    id: 'Halaman ini ada di dashboard',
    fr: 'Cette page est dans le tableau de bord',
  },
  'surface.browser': {
    en: 'The dashboard opens in the browser. Sign in again there.',
    id: 'Dashboard dibuka di browser. Silakan masuk kembali.',
    fr: 'Le tableau de bord s’ouvre dans le navigateur. Reconnectez-vous.',
  },
  'surface.open': { en: 'Open the dashboard', id: 'Buka dashboard', fr: 'Ouvrir le tableau de bord' },
  'surface.nav': { en: 'Dashboard', id: 'Dashboard', fr: 'Dashboard' },
  'surface.offline': {
    en: 'No connection: the dashboard needs the server.',
    id: 'Tidak ada koneksi: dashboard memerlukan server.',
    fr: 'Pas de connexion : le tableau de bord a besoin du serveur.',
  },
  'surface.noServer': {
    en: 'This device has no server address.',
    id: 'Perangkat ini belum punya alamat server.',
    fr: 'Cet appareil n’a pas d’adresse de serveur.',
  },
  'surface.consoleEmpty': {
    en: 'No Console page for this role',
    id: 'Tidak ada halaman Konsol untuk peran ini',
    fr: 'Aucune page de la Console pour ce profil',
  },
  'surface.consoleEmptyHelp': {
    en: 'Your pages are on the till.',
    id: 'Halaman Anda ada di kasir.',
    fr: 'Vos pages sont sur la caisse.',
  },
  'surface.till': { en: 'Open the till', id: 'Buka kasir', fr: 'Ouvrir la caisse' },
  'surface.tillNav': { en: 'Till', id: 'Kasir', fr: 'Caisse' },

  // Forms and lists
  'form.thisField': { en: 'This field', id: 'Kolom ini', fr: 'Ce champ' },
  'form.required': { en: '{field}: required.', id: '{field}: wajib diisi.', fr: '{field} : obligatoire.' },
  'form.invalid': {
    en: '{field}: invalid value.',
    id: '{field}: nilai tidak valid.',
    fr: '{field} : valeur invalide.',
  },
  'form.min': { en: '{field}: at least {min}.', id: '{field}: minimal {min}.', fr: '{field} : au moins {min}.' },
  'form.max': { en: '{field}: {max} at most.', id: '{field}: maksimal {max}.', fr: '{field} : {max} au plus.' },
  'list.emptyDefault': { en: 'Nothing to show.', id: 'Belum ada data.', fr: 'Rien à afficher.' },
  'list.noResults': { en: 'No results', id: 'Tidak ada hasil', fr: 'Aucun résultat' },
  'list.noResultsHint': {
    en: 'Your data will appear here.',
    id: 'Data Anda akan tampil di sini.',
    fr: 'Vos données apparaîtront ici.',
  },
  'list.ofTotal': { en: '{shown} of {total}', id: '{shown} dari {total}', fr: '{shown} sur {total}' },
  'list.showMore': {
    en: { other: 'Show {count} more' },
    id: 'Tampilkan {count} lagi',
    fr: { one: 'Afficher {count} de plus', other: 'Afficher {count} de plus' },
  },

  // Questions and notices of the actions
  'action.clearTitle': { en: 'Clear the ticket?', id: 'Kosongkan pesanan?', fr: 'Vider le ticket ?' },
  'action.clearBody': {
    en: {
      one: 'The {count} line of the current ticket will be removed.',
      other: 'The {count} lines of the current ticket will be removed.',
    },
    id: '{count} baris di pesanan saat ini akan dihapus.',
    fr: {
      one: 'La ligne du ticket en cours sera retirée.',
      other: 'Les {count} lignes du ticket en cours seront retirées.',
    },
  },
  'action.clearSubmit': { en: 'Clear ticket', id: 'Kosongkan pesanan', fr: 'Vider le ticket' },
  'action.deleteTicketTitle': { en: 'Delete the ticket?', id: 'Hapus pesanan?', fr: 'Supprimer le ticket ?' },
  'action.deleteTicketBody': {
    en: 'This saved order will be deleted.',
    id: 'Pesanan tersimpan ini akan dihapus.',
    fr: 'Cette commande en attente sera supprimée.',
  },
  'action.kitchenCancelTitle': {
    en: 'Cancel this order?',
    id: 'Batalkan pesanan ini?',
    fr: 'Annuler cette commande ?',
  },
  'action.kitchenCancelBody': {
    en: 'The order will be marked as cancelled. The till ticket stays open.',
    id: 'Pesanan akan ditandai dibatalkan di dapur. Pesanan di kasir tetap terbuka.',
    fr: 'La commande sera marquée annulée. Le ticket de la caisse reste ouvert.',
  },
  'action.kitchenCancelSubmit': { en: 'Cancel order', id: 'Batalkan pesanan', fr: 'Annuler la commande' },
  'action.kitchenSendFirst': {
    en: 'Send this ticket to the kitchen first.',
    id: 'Kirim dulu pesanan ini ke dapur.',
    fr: 'Envoyez d’abord ce ticket en cuisine.',
  },
  'action.dateOrder': {
    en: 'The start date must be before the end date.',
    id: 'Tanggal mulai harus sebelum tanggal akhir.',
    fr: 'La date de début doit précéder la date de fin.',
  },
  'action.settingsSaved': { en: 'Settings saved.', id: 'Pengaturan disimpan.', fr: 'Réglages enregistrés.' },
  'back.paymentConfirm': {
    en: 'Leave the payment? Nothing is charged and the order stays in the basket.',
    id: 'Keluar dari pembayaran? Belum ada yang ditagih dan pesanan tetap di keranjang.',
    fr: 'Quitter le paiement ? Rien n’est encaissé et la commande reste dans le panier.',
  },
  'back.paymentLeave': { en: 'Leave payment', id: 'Keluar dari pembayaran', fr: 'Quitter le paiement' },
  'back.paymentStay': { en: 'Continue payment', id: 'Lanjutkan pembayaran', fr: 'Continuer le paiement' },
  'priceList.repriced': {
    en: 'Customer prices applied · {before} → {after}',
    id: 'Harga pelanggan diterapkan · {before} → {after}',
    fr: 'Prix du client appliqués · {before} → {after}',
  },

  // Barcode scanning
  'scan.title': { en: 'Scan a barcode', id: 'Pindai barcode', fr: 'Scanner un code-barres' },
  'scan.help': {
    en: 'Scan with a barcode scanner or type the code.',
    id: 'Pindai dengan scanner barcode atau ketik kodenya.',
    fr: 'Scannez avec un lecteur de codes-barres ou saisissez le code.',
  },
  'scan.submit': { en: 'Add item', id: 'Tambah produk', fr: 'Ajouter l’article' },
  'scan.camera': { en: 'Camera', id: 'Kamera', fr: 'Appareil photo' },
  'scan.scanned': { en: 'Item scanned.', id: 'Produk dipindai.', fr: 'Article scanné.' },
  'scan.pickVariant': {
    en: '{name}: choose the variant.',
    id: '{name}: pilih varian.',
    fr: '{name} : choisissez la variante.',
  },
  'scan.noMatch': {
    en: 'No item matches this barcode.',
    id: 'Tidak ada produk dengan barcode ini.',
    fr: 'Aucun article ne correspond à ce code-barres.',
  },
  'scan.noCode': {
    en: 'No item for code {code}',
    id: 'Tidak ada produk untuk kode {code}',
    fr: 'Aucun article pour le code {code}',
  },
  'scan.closeDialog': {
    en: 'Close the open dialog before scanning.',
    id: 'Tutup dulu dialog yang terbuka sebelum memindai.',
    fr: 'Fermez la fenêtre ouverte avant de scanner.',
  },
  'scan.openShift': {
    en: 'Open the till before scanning.',
    id: 'Buka shift sebelum memindai.',
    fr: 'Ouvrez la caisse avant de scanner.',
  },
  'scan.notHere': {
    en: 'Scanning adds items on the till and on stock sheets (count, reception, transfer, stock report).',
    id: 'Pemindaian menambah produk di kasir dan di lembar stok (hitung stok, penerimaan, transfer, laporan stok).',
    fr: 'Le scan ajoute des articles à la caisse et sur les fiches de stock (comptage, réception, transfert, signalement).',
  },
  'scan.unavailable': {
    en: 'The scanner is unavailable.',
    id: 'Scanner tidak tersedia.',
    fr: 'Le lecteur est indisponible.',
  },
  'scan.sectionTitle': { en: 'Scanner of this device', id: 'Scanner perangkat ini', fr: 'Lecteur de cet appareil' },
  'scan.sectionNote': {
    en: 'Setting of this device only. Only the chosen source is heard: a terminal that scans as keys and as broadcast is never counted twice.',
    id: 'Hanya berlaku di perangkat ini. Hanya sumber yang dipilih yang dibaca: terminal yang mengirim kode sebagai ketikan dan broadcast tidak pernah dihitung dua kali.',
    fr: 'Réglage de cet appareil seulement. Seule la source choisie est écoutée : un terminal qui envoie le code au clavier et en broadcast n’est jamais compté deux fois.',
  },
  'scan.source.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'scan.source.hid': { en: 'Barcode scanner', id: 'Scanner barcode', fr: 'Lecteur de codes-barres' },
  'scan.source.hid.help': {
    en: 'USB or Bluetooth scanner that types the code like a keyboard.',
    id: 'Scanner USB atau Bluetooth yang mengetik kode seperti keyboard.',
    fr: 'Lecteur USB ou Bluetooth qui saisit le code comme un clavier.',
  },
  'scan.source.camera': { en: 'Camera', id: 'Kamera', fr: 'Appareil photo' },
  'scan.source.camera.help': {
    en: 'Tap the scan button and aim the camera at the barcode.',
    id: 'Ketuk tombol pindai dan arahkan kamera ke barcode.',
    fr: 'Touchez le bouton de scan et visez le code-barres.',
  },
  'scan.source.integrated': { en: 'Built-in scanner', id: 'Scanner bawaan', fr: 'Lecteur intégré' },
  'scan.source.integrated.help': {
    en: 'Scanner of an Android terminal, which sends each code as a broadcast.',
    id: 'Scanner terminal Android yang mengirim setiap kode sebagai broadcast.',
    fr: 'Lecteur d’un terminal Android, qui envoie chaque code en broadcast.',
  },
  'scan.saved': { en: 'Scan source saved.', id: 'Sumber pemindaian disimpan.', fr: 'Source de scan enregistrée.' },
  'scan.integratedTitle': { en: 'Built-in scanner', id: 'Scanner bawaan', fr: 'Lecteur intégré' },
  'scan.action': { en: 'Broadcast action', id: 'Action broadcast', fr: 'Action du broadcast' },
  'scan.actionHelp': {
    en: 'The terminal’s own scanner settings show these three names.',
    id: 'Ketiga nama ini ada di pengaturan scanner terminal.',
    fr: 'Ces trois noms figurent dans les réglages du lecteur du terminal.',
  },
  'scan.textExtra': { en: 'Extra holding the code', id: 'Extra berisi kode', fr: 'Extra contenant le code' },
  'scan.symbologyExtra': {
    en: 'Extra holding the barcode type (optional)',
    id: 'Extra berisi jenis barcode (opsional)',
    fr: 'Extra contenant le type de code-barres (facultatif)',
  },

  // Photos picked for a field
  'photo.added': {
    en: 'Photo added. Save the form to keep it.',
    id: 'Foto ditambahkan. Simpan formulir agar tidak hilang.',
    fr: 'Photo ajoutée. Enregistrez le formulaire pour la garder.',
  },
  'photo.tooLarge': {
    en: 'The photo is larger than 8 MB.',
    id: 'Ukuran foto lebih dari 8 MB.',
    fr: 'La photo dépasse 8 Mo.',
  },
  'photo.unreadable': { en: 'Unreadable image.', id: 'Gambar tidak terbaca.', fr: 'Image illisible.' },

  // Sync sheet: what waits, and what the server refused
  'syncStatus.title': { en: 'Sync status', id: 'Status sinkronisasi', fr: 'État de la synchronisation' },
  'syncStatus.demo': {
    en: 'Local demo: its data stays on this device.',
    id: 'Demo lokal: datanya tetap di perangkat ini.',
    fr: 'Démo locale : ses données restent sur cet appareil.',
  },
  'syncStatus.saved': {
    en: 'Your work is saved on this device.',
    id: 'Pekerjaan Anda tersimpan di perangkat ini.',
    fr: 'Votre travail est enregistré sur cet appareil.',
  },
  'syncStatus.pending': { en: 'Pending operations', id: 'Operasi tertunda', fr: 'Opérations en attente' },
  'syncStatus.now': { en: 'Sync now', id: 'Sinkronkan sekarang', fr: 'Synchroniser maintenant' },
  'syncStatus.rejectedTitle': {
    en: { one: '{count} operation refused by the server', other: '{count} operations refused by the server' },
    id: '{count} operasi ditolak server',
    fr: { one: '{count} opération refusée par le serveur', other: '{count} opérations refusées par le serveur' },
  },
  'syncStatus.rejectedHelp': {
    en: 'Nothing is lost: refused operations stay on this device and in its backups. Send them again, or keep them for the manager.',
    id: 'Tidak ada yang hilang: operasi yang ditolak tetap di perangkat ini dan di cadangannya. Kirim lagi, atau simpan untuk manajer.',
    fr: 'Rien n’est perdu : les opérations refusées restent sur cet appareil et dans ses sauvegardes. Renvoyez-les, ou gardez-les pour le responsable.',
  },
  'syncStatus.keep': { en: 'Keep', id: 'Simpan', fr: 'Garder' },
  'syncStatus.kept': { en: 'Kept for the manager', id: 'Disimpan untuk manajer', fr: 'Gardée pour le responsable' },
  'syncStatus.retry': { en: 'Send again', id: 'Kirim lagi', fr: 'Renvoyer' },
  'syncStatus.resign': { en: 'Re-enter PIN', id: 'Masukkan lagi PIN', fr: 'Ressaisir le code PIN' },
  'syncStatus.resignTitle': {
    en: 'Send again with the PIN',
    id: 'Kirim lagi dengan PIN',
    fr: 'Renvoyer avec le code PIN',
  },
  'syncStatus.resignHelp': {
    en: 'This operation was recorded by {name}: their PIN sends it again.',
    id: 'Operasi ini dicatat oleh {name}: masukkan PIN-nya untuk mengirim lagi.',
    fr: 'Cette opération a été enregistrée par {name} : son code PIN permet de la renvoyer.',
  },
  'syncStatus.type.sale.complete': { en: 'Sale', id: 'Penjualan', fr: 'Vente' },
  'syncStatus.type.sale.refund': { en: 'Refund', id: 'Pengembalian dana', fr: 'Remboursement' },
  'syncStatus.type.sale.repay': { en: 'Method correction', id: 'Koreksi metode', fr: 'Correction du mode' },
  'syncStatus.type.shift.open': { en: 'Shift opening', id: 'Buka shift', fr: 'Ouverture de session' },
  'syncStatus.type.shift.close': { en: 'Shift closing', id: 'Tutup shift', fr: 'Clôture de session' },
  'syncStatus.type.cash.move': { en: 'Cash movement', id: 'Kas masuk / keluar', fr: 'Mouvement d’espèces' },
  'syncStatus.type.ticket.save': { en: 'Open ticket', id: 'Pesanan tersimpan', fr: 'Ticket ouvert' },
  'syncStatus.type.ticket.pay': { en: 'Ticket share', id: 'Bayar sebagian', fr: 'Part de ticket' },
  'syncStatus.type.ticket.refundPayment': { en: 'Share given back', id: 'Bagian dikembalikan', fr: 'Part rendue' },
  'syncStatus.type.stock.adjust': { en: 'Stock adjustment', id: 'Penyesuaian stok', fr: 'Ajustement de stock' },

  // Refusals of every till, in the settings
  'syncStatus.consoleTitle': { en: 'Refused operations', id: 'Operasi ditolak', fr: 'Opérations refusées' },
  'syncStatus.consoleHelp': {
    en: 'What the server refused from the tills of this store. Each till keeps its own until they are accepted.',
    id: 'Operasi dari kasir toko ini yang ditolak server. Setiap kasir menyimpannya sampai diterima.',
    fr: 'Ce que le serveur a refusé aux caisses de cette boutique. Chaque caisse garde les siennes jusqu’à leur acceptation.',
  },
  'syncStatus.consoleLocal': {
    en: 'Refused operations kept on this device.',
    id: 'Operasi ditolak yang disimpan di perangkat ini.',
    fr: 'Opérations refusées gardées sur cet appareil.',
  },
  'syncStatus.consoleLoading': {
    en: 'Loading refused operations…',
    id: 'Memuat operasi ditolak…',
    fr: 'Chargement des opérations refusées…',
  },
  'syncStatus.consoleFailed': {
    en: 'Refused operations unavailable: {error}',
    id: 'Operasi ditolak tidak dapat dimuat: {error}',
    fr: 'Opérations refusées indisponibles : {error}',
  },
  'syncStatus.consoleEmpty': {
    en: 'No refused operation.',
    id: 'Tidak ada operasi ditolak.',
    fr: 'Aucune opération refusée.',
  },
  'syncStatus.consoleCash': {
    en: 'of which {amount} in cash',
    id: 'termasuk tunai {amount}',
    fr: 'dont {amount} en espèces',
  },
  'syncStatus.consoleAccepted': { en: 'Accepted since', id: 'Sudah diterima', fr: 'Acceptée depuis' },
  'syncStatus.consolePending': { en: 'Pending', id: 'Tertunda', fr: 'En attente' },
  'syncStatus.consoleTill': { en: 'Till', id: 'Kasir', fr: 'Caisse' },
  'syncStatus.consoleNumber': { en: 'Number', id: 'Nomor', fr: 'Numéro' },
  'syncStatus.consoleReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'syncStatus.consoleState': { en: 'Status', id: 'Status', fr: 'Statut' },

  // Exports; the file words go into file names
  'export.done': { en: 'CSV export downloaded.', id: 'Ekspor CSV diunduh.', fr: 'Export CSV téléchargé.' },
  'export.calendarDays': {
    en: 'Sales after midnight are on their own date.',
    id: 'Penjualan lewat tengah malam memakai tanggalnya sendiri.',
    fr: 'Les ventes après minuit sont à leur propre date.',
  },
  'export.file.sales': { en: 'sales', id: 'penjualan', fr: 'ventes' },
  'export.file.stock': { en: 'stock', id: 'stok', fr: 'stock' },
  'export.file.catalog': { en: 'catalog', id: 'katalog', fr: 'catalogue' },

  // Backup and restore
  'backup.fileSlug': { en: 'backup', id: 'cadangan', fr: 'sauvegarde' },
  'backup.exported': { en: 'Backup exported.', id: 'Cadangan diekspor.', fr: 'Sauvegarde exportée.' },
  'backup.restoreTitle': {
    en: 'Restore this backup?',
    id: 'Pulihkan cadangan ini?',
    fr: 'Restaurer cette sauvegarde ?',
  },
  'backup.restoreNotice': {
    en: 'The backup replaces the demo on this device. It holds',
    id: 'Cadangan ini menggantikan demo di perangkat ini. Isinya',
    fr: 'La sauvegarde remplace la démo sur cet appareil. Elle contient',
  },
  'backup.sales': {
    en: { one: '{count} sale', other: '{count} sales' },
    id: '{count} penjualan',
    fr: { one: '{count} vente', other: '{count} ventes' },
  },
  'backup.restoreSubmit': { en: 'Restore', id: 'Pulihkan', fr: 'Restaurer' },
  'backup.restored': { en: 'Backup restored.', id: 'Cadangan dipulihkan.', fr: 'Sauvegarde restaurée.' },
  'backup.tooLarge': {
    en: 'The backup file is larger than 30 MB.',
    id: 'Ukuran file cadangan lebih dari 30 MB.',
    fr: 'Le fichier de sauvegarde dépasse 30 Mo.',
  },
  'backup.invalidJson': {
    en: 'The file is not a valid JSON backup.',
    id: 'File ini bukan cadangan JSON yang valid.',
    fr: 'Le fichier n’est pas une sauvegarde JSON valide.',
  },
  'backup.invalid': {
    en: 'The backup structure is invalid.',
    id: 'Struktur cadangan tidak valid.',
    fr: 'La structure de la sauvegarde est invalide.',
  },
  'backup.demoIntoReal': {
    en: 'A demo backup cannot be imported into a real workspace.',
    id: 'Cadangan demo tidak dapat diimpor ke ruang kerja sungguhan.',
    fr: 'Une sauvegarde de la démo ne peut pas être importée dans un vrai espace.',
  },
  'backup.serverOnly': {
    en: 'A real workspace must be restored on the server to keep the other devices’ operations. Export your backup and use the administrator restore.',
    id: 'Ruang kerja sungguhan harus dipulihkan di server agar operasi perangkat lain tetap ada. Ekspor cadangan Anda dan gunakan pemulihan oleh administrator.',
    fr: 'Un vrai espace se restaure sur le serveur, pour garder les opérations des autres appareils. Exportez votre sauvegarde et passez par la restauration de l’administrateur.',
  },

  // Signing this device out
  'logout.title': {
    en: 'Disconnect this device?',
    id: 'Keluar dari perangkat ini?',
    fr: 'Déconnecter cet appareil ?',
  },
  'logout.demoTitle': { en: 'Leave the demo?', id: 'Keluar dari demo?', fr: 'Quitter la démo ?' },
  'logout.erase': {
    en: 'The data of this workspace will be erased from this device.',
    id: 'Data ruang kerja ini akan dihapus dari perangkat ini.',
    fr: 'Les données de cet espace seront effacées de cet appareil.',
  },
  'logout.pending': {
    en: 'Some operations have not reached the server yet: sync them first.',
    id: 'Ada operasi yang belum sampai ke server: sinkronkan dulu.',
    fr: 'Des opérations ne sont pas encore arrivées au serveur : synchronisez-les d’abord.',
  },
  'logout.drafts': {
    en: {
      one: '{count} unsent draft will be lost.',
      other: '{count} unsent drafts will be lost.',
    },
    id: '{count} draf yang belum dikirim akan hilang.',
    fr: {
      one: '{count} brouillon non envoyé sera perdu.',
      other: '{count} brouillons non envoyés seront perdus.',
    },
  },
  'logout.submit': { en: 'Disconnect', id: 'Keluar', fr: 'Déconnecter' },
  'logout.syncFirst': {
    en: 'Sync pending operations before disconnecting.',
    id: 'Sinkronkan operasi tertunda sebelum keluar.',
    fr: 'Synchronisez les opérations en attente avant de déconnecter l’appareil.',
  },
  'logout.rejectedFirst': {
    en: {
      one: '{count} operation refused by the server would be erased: export a backup first (Sync).',
      other: '{count} operations refused by the server would be erased: export a backup first (Sync).',
    },
    id: '{count} operasi yang ditolak server akan terhapus: ekspor cadangan dulu (Sinkronkan).',
    fr: {
      one: '{count} opération refusée par le serveur serait effacée : exportez d’abord une sauvegarde (Synchroniser).',
      other:
        '{count} opérations refusées par le serveur seraient effacées : exportez d’abord une sauvegarde (Synchroniser).',
    },
  },

  // Stock documents in the lists
  'docType.inventory_count': { en: 'Stock count', id: 'Stok opname', fr: 'Inventaire' },
  'docType.reception': { en: 'Receiving', id: 'Penerimaan barang', fr: 'Réception' },
  'docType.transfer_request': { en: 'Transfer request', id: 'Permintaan transfer', fr: 'Demande de transfert' },
  'docType.transfer_shipment': { en: 'Shipment', id: 'Pengiriman', fr: 'Expédition' },
  'docType.stock_op': { en: 'Stock operation', id: 'Operasi stok', fr: 'Opération de stock' },
  'docType.purchase': { en: 'Purchase order', id: 'Pesanan pembelian (PO)', fr: 'Bon de commande' },
  'docType.task_done': { en: 'Task done', id: 'Tugas selesai', fr: 'Tâche terminée' },
  'docStatus.draft': { en: 'Draft', id: 'Draf', fr: 'Brouillon' },
  'docStatus.ordered': { en: 'Ordered', id: 'Dipesan', fr: 'Commandé' },
  'docStatus.sent': { en: 'Shipped', id: 'Dikirim', fr: 'Expédié' },

  // Plugins page
  'plugins.offHere': {
    en: '{name} is switched off in this shop',
    id: '{name} dinonaktifkan di toko ini',
    fr: '{name} est désactivé dans cette boutique',
  },
  'plugins.offHereHint': {
    en: 'The owner switches it on in the settings, or choose another shop.',
    id: 'Pemilik dapat mengaktifkannya di pengaturan, atau pilih toko lain.',
    fr: 'Le propriétaire l’active dans les réglages, ou choisissez une autre boutique.',
  },
  'plugins.offNothingSaved': {
    en: 'This plugin is turned off for this store: nothing was saved.',
    id: 'Plugin ini nonaktif untuk toko ini: tidak ada yang disimpan.',
    fr: 'Ce plugin est désactivé pour cette boutique : rien n’a été enregistré.',
  },
  'plugins.title': { en: 'Plugins', id: 'Plugin', fr: 'Plugins' },
  'plugins.sub': { en: 'Active: {count}', id: 'Aktif: {count}', fr: 'Actifs : {count}' },
  'plugins.notice': {
    en: 'Turning a plugin off pauses its features on every till; its data is kept. An action a till recorded offline in the meantime is set aside, never lost.',
    id: 'Mematikan plugin menghentikan sementara fiturnya di semua kasir; datanya tetap disimpan. Tindakan yang sementara itu dicatat kasir secara offline disisihkan, tidak pernah hilang.',
    fr: 'Désactiver un plugin suspend ses fonctions sur toutes les caisses ; ses données sont gardées. Une action enregistrée hors ligne entre-temps est mise de côté, jamais perdue.',
  },
  'plugins.version': { en: 'version {version}', id: 'versi {version}', fr: 'version {version}' },
  'plugins.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'plugins.activeIn': { en: 'Active · {store}', id: 'Aktif · {store}', fr: 'Actif · {store}' },
  'plugins.scope': { en: 'Settings for', id: 'Pengaturan untuk', fr: 'Réglages pour' },
  'plugins.allStores': { en: 'All stores', id: 'Semua toko', fr: 'Toutes les boutiques' },
  'plugins.storeOverride': { en: 'This store only', id: 'Khusus toko ini', fr: 'Cette boutique seulement' },
  'plugins.shopOnly': {
    en: 'Same for every store',
    id: 'Sama untuk semua toko',
    fr: 'Identique dans toutes les boutiques',
  },
  'plugins.resetToCommon': {
    en: 'Back to common',
    id: 'Kembali ke pengaturan bersama',
    fr: 'Revenir au réglage commun',
  },
  'plugins.saved': { en: 'Plugins saved', id: 'Plugin disimpan', fr: 'Plugins enregistrés' },
} satisfies TextRows
