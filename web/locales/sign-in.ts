import type { TextRows } from '../../shared/core/texts.ts'

/** Every way to open a till: PINs, the lock, the launch screen, setup codes, the owner's account. */
export const signIn = {
  // PIN
  'pin.pin': { en: 'PIN', id: 'PIN', fr: 'Code PIN' },
  'pin.staff': { en: 'Staff member', id: 'Karyawan', fr: 'Membre de l’équipe' },
  'pin.keypad': { en: 'PIN keypad', id: 'Tombol angka PIN', fr: 'Pavé du code PIN' },
  'pin.erase': { en: 'Erase the last digit', id: 'Hapus angka terakhir', fr: 'Effacer le dernier chiffre' },
  'pin.ok': { en: 'Confirm', id: 'Konfirmasi', fr: 'Valider' },
  'pin.demoCode': { en: 'Demo PIN: {pin}.', id: 'PIN demo: {pin}.', fr: 'Code PIN de démo : {pin}.' },
  'pin.chooseStaff': { en: 'Choose a staff member.', id: 'Pilih karyawan.', fr: 'Choisissez un membre de l’équipe.' },
  'pin.format': {
    en: 'Enter a PIN of 4 to 8 digits.',
    id: 'Masukkan PIN 4 sampai 8 angka.',
    fr: 'Saisissez un code PIN de 4 à 8 chiffres.',
  },
  'pin.wrong': { en: 'Wrong PIN.', id: 'PIN salah.', fr: 'Code PIN incorrect.' },
  'pin.none': {
    en: 'This person has no PIN yet. The owner sets it in Settings, under Employees.',
    id: 'Orang ini belum punya PIN. Pemilik membuatnya di Pengaturan, bagian Karyawan.',
    fr: 'Cette personne n’a pas encore de code PIN. Le propriétaire le crée dans Réglages, sous Employés.',
  },
  'pin.wrongAttempts': {
    en: {
      one: 'Wrong PIN. {count} attempt left before a temporary lock.',
      other: 'Wrong PIN. {count} attempts left before a temporary lock.',
    },
    id: 'PIN salah. Sisa {count} percobaan sebelum terkunci sementara.',
    fr: {
      one: 'Code PIN incorrect. {count} essai avant un blocage temporaire.',
      other: 'Code PIN incorrect. {count} essais avant un blocage temporaire.',
    },
  },
  'pin.wrongLocked': {
    en: 'Wrong PIN. Too many wrong PINs: try again in {seconds} s.',
    id: 'PIN salah. Terlalu banyak PIN salah: coba lagi dalam {seconds} detik.',
    fr: 'Code PIN incorrect. Trop d’erreurs : réessayez dans {seconds} s.',
  },
  'pin.locked': {
    en: 'Too many wrong PINs. Try again in {seconds} s.',
    id: 'Terlalu banyak PIN salah. Coba lagi dalam {seconds} detik.',
    fr: 'Trop de codes PIN incorrects. Réessayez dans {seconds} s.',
  },
  'pin.denied': {
    en: 'The server did not authorise this staff member.',
    id: 'Server tidak mengizinkan karyawan ini.',
    fr: 'Le serveur n’a pas autorisé ce membre de l’équipe.',
  },
  'pin.unreachable': {
    en: 'The server cannot be reached. Try again or work offline with access already granted.',
    id: 'Server tidak dapat dihubungi. Coba lagi atau bekerja offline dengan akses yang sudah diberikan.',
    fr: 'Le serveur est injoignable. Réessayez ou travaillez hors ligne avec un accès déjà accordé.',
  },
  'pin.firstOnline': {
    en: 'This staff member must sign in online the first time.',
    id: 'Untuk pertama kali, karyawan ini harus masuk saat perangkat online.',
    fr: 'Ce membre de l’équipe doit se connecter en ligne la première fois.',
  },
  'pin.renewOnline': {
    en: 'Sign in online again to renew your offline access.',
    id: 'Sambungkan ke internet, lalu masuk lagi untuk memperbarui akses offline Anda.',
    fr: 'Reconnectez-vous en ligne pour renouveler votre accès hors ligne.',
  },
  'pin.clockWrong': {
    en: 'The date on this device is wrong: it shows {time}. Set the date and time: sales would count for another day.',
    id: 'Tanggal di perangkat ini salah: tertera {time}. Atur tanggal dan jam: penjualan akan tercatat di hari lain.',
    fr: 'La date de cet appareil est fausse : il indique {time}. Réglez la date et l’heure : les ventes compteraient pour un autre jour.',
  },
  'pin.clocksDiffer': {
    en: 'The date on this device is {time}, on the shop’s server {server}. Set the date and time of the one that is wrong: sales would count for another day.',
    id: 'Perangkat ini menunjukkan {time}, server toko {server}. Atur tanggal dan jam yang salah: penjualan bisa tercatat di hari lain.',
    fr: 'Cet appareil affiche le {time}, le serveur de la boutique le {server}. Réglez la date et l’heure de celui qui se trompe : les ventes compteraient pour un autre jour.',
  },
  'pin.soldLater': {
    en: 'The date on this device is {time}, but the last sale was on {sold}. Set the date and time before you sell: sales would count for another day.',
    id: 'Tanggal di perangkat ini {time}, padahal penjualan terakhir {sold}. Atur tanggal dan jam sebelum berjualan: penjualan akan tercatat di hari lain.',
    fr: 'La date de cet appareil est le {time}, mais la dernière vente date du {sold}. Réglez la date et l’heure avant de vendre : les ventes compteraient pour un autre jour.',
  },
  'pin.unreadableGrant': {
    en: 'Wrong PIN or unreadable offline access.',
    id: 'PIN salah atau akses offline tidak terbaca.',
    fr: 'Code PIN incorrect ou accès hors ligne illisible.',
  },
  'pin.updateApp': {
    en: 'Update the app to protect PINs.',
    id: 'Perbarui aplikasi untuk melindungi PIN.',
    fr: 'Mettez l’application à jour pour protéger les codes PIN.',
  },
  'pin.lockUnavailable': {
    en: 'PIN lock is unavailable.',
    id: 'Kunci PIN tidak tersedia.',
    fr: 'Le verrou PIN est indisponible.',
  },
  'pin.lockInvalid': {
    en: 'Invalid PIN lock state.',
    id: 'Status kunci PIN tidak valid.',
    fr: 'État du verrou PIN invalide.',
  },
  'pin.lockSaveFailed': {
    en: 'Cannot save the PIN lock on this device.',
    id: 'Kunci PIN tidak dapat disimpan di perangkat ini.',
    fr: 'Impossible d’enregistrer le verrou PIN sur cet appareil.',
  },
  'pin.tasksWaiting': {
    en: {
      one: '{count} task is waiting for you in My activity.',
      other: '{count} tasks are waiting for you in My activity.',
    },
    id: '{count} tugas menunggu Anda di Aktivitas saya.',
    fr: {
      one: '{count} tâche vous attend dans Mon activité.',
      other: '{count} tâches vous attendent dans Mon activité.',
    },
  },

  // Lock screen and switch of staff
  'lock.yourTurn': { en: 'Your turn.', id: 'Giliran Anda.', fr: 'À vous.' },
  'lock.identify': {
    en: 'Sign in to start your shift.',
    id: 'Masuk untuk memulai shift Anda.',
    fr: 'Identifiez-vous pour commencer votre service.',
  },
  'lock.online': { en: 'Online', id: 'Online', fr: 'En ligne' },
  'lock.connecting': { en: 'Connecting…', id: 'Menghubungkan…', fr: 'Connexion…' },
  'lock.offline': {
    en: 'Offline · previously granted access available',
    id: 'Offline · akses yang sudah diberikan tetap tersedia',
    fr: 'Hors ligne · accès déjà accordés disponibles',
  },
  'lock.locked': { en: 'Till locked', id: 'Kasir terkunci', fr: 'Caisse verrouillée' },
  'lock.attributed': {
    en: 'Every operation will be recorded under your profile.',
    id: 'Setiap tindakan akan dicatat atas nama Anda.',
    fr: 'Chaque opération sera enregistrée sous votre profil.',
  },
  'lock.open': { en: 'Open my workspace', id: 'Buka ruang kerja saya', fr: 'Ouvrir mon espace' },
  'lock.nobody': { en: 'Nobody to choose yet', id: 'Belum ada karyawan', fr: 'Personne à choisir pour l’instant' },
  'lock.nobodyHelp': {
    en: 'Add people with a PIN in the dashboard: Settings › Employees. Then sync here.',
    id: 'Tambahkan karyawan dengan PIN di dashboard: Pengaturan › Karyawan. Lalu sinkronkan di sini.',
    fr: 'Ajoutez des personnes avec un code PIN dans le dashboard : Réglages › Employés. Synchronisez ensuite ici.',
  },
  'lock.signedOut': {
    en: 'This till is signed out: enter a new setup code',
    id: 'Akses kasir ini berakhir: masukkan kode penyiapan baru',
    fr: 'Cette caisse est déconnectée : saisissez un nouveau code de configuration',
  },
  'lock.connection': { en: 'Connection settings', id: 'Pengaturan koneksi', fr: 'Réglages de connexion' },
  'lock.owner': { en: 'I am the owner', id: 'Saya pemiliknya', fr: 'Je suis le propriétaire' },
  'lock.ownerNotice': {
    en: 'With the shop’s access key this device is yours alone again, and opens without a PIN.',
    id: 'Dengan kunci akses toko, perangkat ini kembali hanya untuk Anda dan terbuka tanpa PIN.',
    fr: 'Avec la clé d’accès de la boutique, cet appareil est de nouveau à vous seul et s’ouvre sans code PIN.',
  },
  'lock.ownerKeyHelp': {
    en: 'Lost it? On the computer of the shop’s server, “npm start -- --new-key” makes another one.',
    id: 'Kuncinya hilang? Di komputer server toko, “npm start -- --new-key” membuat kunci baru.',
    fr: 'Perdue ? Sur l’ordinateur du serveur de la boutique, « npm start -- --new-key » en crée une autre.',
  },
  'lock.lend': {
    en: 'Once somebody else has signed in here, this device asks for a PIN each time it opens.',
    id: 'Setelah orang lain masuk di sini, perangkat ini meminta PIN setiap kali dibuka.',
    fr: 'Dès que quelqu’un d’autre s’est connecté ici, cet appareil demande un code PIN à chaque ouverture.',
  },
  'lock.lendNoPin': {
    en: 'You have no PIN yet. Give yourself one first in Settings › Employees: without it, only the shop’s access key lets you back in here.',
    id: 'Anda belum punya PIN. Buat dulu di Pengaturan › Karyawan: tanpa PIN, Anda hanya bisa masuk lagi di sini dengan kunci akses toko.',
    fr: 'Vous n’avez pas encore de code PIN. Donnez-vous-en un dans Réglages › Employés : sans lui, seule la clé d’accès de la boutique vous rouvre cet appareil.',
  },
  'lock.switchTitle': { en: 'Switch staff member', id: 'Ganti karyawan', fr: 'Changer de membre' },
  'lock.connected': { en: 'Staff member signed in.', id: 'Karyawan sudah masuk.', fr: 'Membre de l’équipe connecté.' },

  // Launch screen and owner key
  'login.ready': { en: 'Ready to open the store?', id: 'Siap membuka toko?', fr: 'Prêt à ouvrir la boutique ?' },
  'login.intro': {
    en: 'Sign in with the e-mail and password of your Tobrena account.',
    id: 'Masuk dengan email dan kata sandi akun Tobrena Anda.',
    fr: 'Connectez-vous avec l’e-mail et le mot de passe de votre compte Tobrena.',
  },
  'login.server': { en: 'Server address', id: 'Alamat server', fr: 'Adresse du serveur' },
  'login.token': { en: 'Workspace access key', id: 'Kunci akses ruang kerja', fr: 'Clé d’accès de l’espace' },
  'login.tokenHelp': {
    en: 'The key is provided by your Tobrena workspace administrator.',
    id: 'Kunci diberikan oleh admin ruang kerja Tobrena Anda.',
    fr: 'La clé est fournie par l’administrateur de votre espace Tobrena.',
  },
  'login.connect': { en: 'Connect this device →', id: 'Hubungkan perangkat ini →', fr: 'Connecter cet appareil →' },
  'login.demo': { en: 'Explore the demo', id: 'Coba demo', fr: 'Découvrir la démo' },
  'login.fine1': {
    en: 'The demo uses sample data only.',
    id: 'Demo hanya memakai data contoh.',
    fr: 'La démo n’utilise que des données d’exemple.',
  },
  'login.fine2': {
    en: 'Your data is saved on this device so you can work offline.',
    id: 'Data Anda disimpan di perangkat ini agar Anda bisa bekerja offline.',
    fr: 'Vos données sont enregistrées sur cet appareil pour travailler hors ligne.',
  },
  'login.invalidData': {
    en: 'The server data is invalid.',
    id: 'Data server tidak valid.',
    fr: 'Les données du serveur sont invalides.',
  },

  // Reconnect the server
  'reconnect.title': { en: 'Reconnect the server', id: 'Hubungkan ulang server', fr: 'Reconnecter le serveur' },
  'reconnect.notice': {
    en: 'Sales and pending operations are kept. Use access to the same Tobrena workspace.',
    id: 'Penjualan dan data yang belum terkirim tetap tersimpan. Gunakan akses ke ruang kerja Tobrena yang sama.',
    fr: 'Les ventes et les opérations en attente sont conservées. Utilisez un accès au même espace Tobrena.',
  },
  'reconnect.till': { en: 'Reconnect this till', id: 'Hubungkan ulang kasir ini', fr: 'Reconnecter cette caisse' },
  'reconnect.tillNotice': {
    en: 'Everything on this till is kept, also sales that still wait. The owner makes the setup code in the dashboard: Settings › Device › Add a till.',
    id: 'Semua yang ada di kasir ini tetap tersimpan, termasuk penjualan yang masih menunggu. Pemilik membuat kode penyiapan di dashboard: Pengaturan › Perangkat › Tambah perangkat kasir.',
    fr: 'Tout ce qui est sur cette caisse est conservé, y compris les ventes en attente. Le propriétaire crée le code de configuration dans le dashboard : Réglages › Appareil › Ajouter une caisse.',
  },
  'reconnect.withKey': {
    en: 'Use the owner’s access key',
    id: 'Pakai kunci akses pemilik',
    fr: 'Utiliser la clé d’accès du propriétaire',
  },
  'reconnect.token': { en: 'Access key', id: 'Kunci akses', fr: 'Clé d’accès' },

  // Turning a connected device into a till
  'enroll.title': {
    en: 'Use this device as a till',
    id: 'Jadikan perangkat ini kasir',
    fr: 'Faire de cet appareil une caisse',
  },
  'enroll.notice': {
    en: 'Staff will open this till with their PIN. Owner access is removed from this device.',
    id: 'Karyawan akan membuka kasir ini dengan PIN. Akses pemilik dihapus dari perangkat ini.',
    fr: 'L’équipe ouvrira cette caisse avec son code PIN. L’accès propriétaire est retiré de cet appareil.',
  },
  'enroll.boundTo': {
    en: 'This till will be bound to',
    id: 'Kasir ini akan terikat ke',
    fr: 'Cette caisse sera liée à',
  },
  'enroll.changeHint': {
    en: '(wrong store? Change it first).',
    id: '(toko salah? Ganti dulu).',
    fr: '(mauvaise boutique ? Changez-la d’abord).',
  },
  'enroll.name': { en: 'Name of this till', id: 'Nama kasir ini', fr: 'Nom de cette caisse' },
  'enroll.defaultName': { en: 'Main till', id: 'Kasir utama', fr: 'Caisse principale' },
  'enroll.submit': { en: 'Set up the till', id: 'Siapkan kasir', fr: 'Configurer la caisse' },
  'enroll.demo': {
    en: 'The demo cannot be linked to a real till.',
    id: 'Demo tidak dapat dihubungkan ke kasir sungguhan.',
    fr: 'La démo ne peut pas être liée à une vraie caisse.',
  },
  'enroll.needStaff': {
    en: 'First create a staff member with a PIN in Settings → Employees.',
    id: 'Buat dulu karyawan dengan PIN di Pengaturan → Karyawan.',
    fr: 'Créez d’abord un membre avec un code PIN dans Réglages → Employés.',
  },
  'enroll.syncFirst': {
    en: 'Sync pending operations before setting up the till.',
    id: 'Kirim dulu data yang tertunda sebelum menyiapkan kasir.',
    fr: 'Synchronisez les opérations en attente avant de configurer la caisse.',
  },
  'enroll.noToken': {
    en: 'The server did not provide access for this till.',
    id: 'Server tidak memberikan akses untuk kasir ini.',
    fr: 'Le serveur n’a pas fourni d’accès pour cette caisse.',
  },
  'enroll.serverOutbox': {
    en: {
      one: 'Sync first: {count} operation still waits for the current server.',
      other: 'Sync first: {count} operations still wait for the current server.',
    },
    id: 'Sinkronkan dulu: {count} data masih menunggu server saat ini.',
    fr: {
      one: 'Synchronisez d’abord : {count} opération attend encore le serveur actuel.',
      other: 'Synchronisez d’abord : {count} opérations attendent encore le serveur actuel.',
    },
  },

  // Setup code of a till
  'enrollCode.add': { en: 'Add a till', id: 'Tambah perangkat kasir', fr: 'Ajouter une caisse' },
  'enrollCode.addHelp': {
    en: 'One-time QR and code for the shop on screen',
    id: 'QR dan kode sekali pakai untuk toko di layar',
    fr: 'QR et code à usage unique pour la boutique affichée',
  },
  'enrollCode.title': { en: 'Add a till', id: 'Tambah perangkat kasir', fr: 'Ajouter une caisse' },
  'enrollCode.qrLabel': { en: 'Till setup QR', id: 'QR penyiapan kasir', fr: 'QR de configuration de la caisse' },
  'enrollCode.hint': {
    en: 'On the new till: “Scan the setup code”, or type this code.',
    id: 'Di kasir baru: “Pindai kode penyiapan”, atau ketik kode ini.',
    fr: 'Sur la nouvelle caisse : « Scanner le code de configuration », ou saisissez ce code.',
  },
  'enrollCode.expires': { en: 'Valid until {time}', id: 'Berlaku sampai {time}', fr: 'Valable jusqu’à {time}' },
  'enrollCode.once': { en: 'One till, one time', id: 'Satu perangkat, satu kali', fr: 'Une caisse, une seule fois' },
  'enrollCode.onlyHere': {
    en: 'For now only browsers on this computer reach the shop. Its server has to be started with an address for other devices.',
    id: 'Saat ini toko hanya bisa dibuka di browser komputer ini. Servernya harus dijalankan dengan alamat untuk perangkat lain.',
    fr: 'Pour l’instant, seuls les navigateurs de cet ordinateur ouvrent la boutique. Son serveur doit être démarré avec une adresse pour les autres appareils.',
  },
  'enrollCode.server': { en: 'Server', id: 'Server', fr: 'Serveur' },
  'enrollCode.scan': { en: 'Scan the setup code', id: 'Pindai kode penyiapan', fr: 'Scanner le code de configuration' },
  'enrollCode.enter': {
    en: 'Enter the setup code',
    id: 'Masukkan kode penyiapan',
    fr: 'Saisir le code de configuration',
  },
  'enrollCode.orKey': {
    en: 'Or connect with an access key:',
    id: 'Atau hubungkan dengan kunci akses:',
    fr: 'Ou connectez-vous avec une clé d’accès :',
  },
  'enrollCode.enterTitle': { en: 'Set up this till', id: 'Siapkan kasir ini', fr: 'Configurer cette caisse' },
  'enrollCode.enterNotice': {
    en: 'The setup code is shown in the dashboard: Settings › Device › Add a till. It works once, for 10 minutes, and binds the till to its shop.',
    id: 'Kode penyiapan tampil di dashboard: Pengaturan › Perangkat › Tambah perangkat kasir. Berlaku sekali, selama 10 menit, dan mengikat kasir ke tokonya.',
    fr: 'Le code de configuration s’affiche dans le dashboard : Réglages › Appareil › Ajouter une caisse. Il sert une fois, pendant 10 minutes, et lie la caisse à sa boutique.',
  },
  'enrollCode.code': { en: 'Setup code', id: 'Kode penyiapan', fr: 'Code de configuration' },
  'enrollCode.codeHelp': {
    en: '10 characters, e.g. K7MRT-4XWPD.',
    id: '10 karakter, mis. K7MRT-4XWPD.',
    fr: '10 caractères, ex. K7MRT-4XWPD.',
  },
  'enrollCode.submit': { en: 'Set up the till', id: 'Siapkan kasir', fr: 'Configurer la caisse' },
  'enrollCode.done': {
    en: 'Till set up for {store}. Sign in with your PIN.',
    id: 'Kasir siap untuk {store}. Masuk dengan PIN Anda.',
    fr: 'Caisse configurée pour {store}. Connectez-vous avec votre code PIN.',
  },
  'enrollCode.badQr': {
    en: 'This QR is not a Tobrena setup code.',
    id: 'QR ini bukan kode penyiapan Tobrena.',
    fr: 'Ce QR n’est pas un code de configuration Tobrena.',
  },

  // Sign-in of the app with an account
  'signin.title': { en: 'Sign in', id: 'Masuk', fr: 'Connexion' },
  'signin.email': { en: 'E-mail', id: 'Email', fr: 'E-mail' },
  'signin.emailRequired': {
    en: 'Enter the e-mail of your account.',
    id: 'Masukkan email akun Anda.',
    fr: 'Saisissez l’e-mail de votre compte.',
  },
  'signin.password': { en: 'Password', id: 'Kata sandi', fr: 'Mot de passe' },
  'signin.passwordRequired': {
    en: 'Enter your password.',
    id: 'Masukkan kata sandi Anda.',
    fr: 'Saisissez votre mot de passe.',
  },
  'signin.show': { en: 'Show password', id: 'Tampilkan kata sandi', fr: 'Afficher le mot de passe' },
  'signin.hide': { en: 'Hide password', id: 'Sembunyikan kata sandi', fr: 'Masquer le mot de passe' },
  'signin.submit': { en: 'Sign in', id: 'Masuk', fr: 'Se connecter' },
  'signin.next': { en: 'Next', id: 'Lanjut', fr: 'Suivant' },
  'signin.create': { en: 'Create an account', id: 'Buat akun', fr: 'Créer un compte' },
  'signin.deviceCode': {
    en: 'I have a device code',
    id: 'Saya punya kode penyiapan',
    fr: 'J’ai un code de configuration',
  },
  'signin.advanced': { en: 'Advanced', id: 'Lanjutan', fr: 'Avancé' },
  'signin.advancedHelp': {
    en: 'Connect to your own server with its owner key.',
    id: 'Hubungkan ke server Anda sendiri dengan kunci pemiliknya.',
    fr: 'Connectez-vous à votre propre serveur avec sa clé owner.',
  },
  'signin.workspaceTitle': { en: 'Choose a workspace', id: 'Pilih ruang kerja', fr: 'Choisir un espace' },
  'signin.workspaceIntro': {
    en: 'Your account opens several workspaces. Which one is this till for?',
    id: 'Akun Anda membuka beberapa ruang kerja. Kasir ini untuk yang mana?',
    fr: 'Votre compte ouvre plusieurs espaces. Pour lequel est cette caisse ?',
  },
  'signin.workspaceLine': { en: 'Workspace: {name}', id: 'Ruang kerja: {name}', fr: 'Espace : {name}' },
  'signin.storeTitle': { en: 'Choose the shop', id: 'Pilih toko', fr: 'Choisir la boutique' },
  'signin.storeIntro': {
    en: '{workspace}: this till sells for one shop.',
    id: '{workspace}: kasir ini berjualan untuk satu toko.',
    fr: '{workspace} : cette caisse vend pour une seule boutique.',
  },
  'signin.tillTitle': { en: 'Name this till', id: 'Beri nama kasir ini', fr: 'Nommer cette caisse' },
  'signin.tillIntro': {
    en: 'Signed in as {name}, for {store}. This name shows in the dashboard.',
    id: 'Masuk sebagai {name}, untuk {store}. Nama ini tampil di dashboard.',
    fr: 'Connecté en tant que {name}, pour {store}. Ce nom s’affiche dans le dashboard.',
  },
  'signin.tillRequired': {
    en: 'Give this till a name.',
    id: 'Beri nama kasir ini dulu.',
    fr: 'Donnez un nom à cette caisse.',
  },
  'signin.pinTitle': { en: 'Create your PIN', id: 'Buat PIN Anda', fr: 'Créer votre code PIN' },
  'signin.pinIntro': {
    en: '{name}, choose a PIN of 4 to 8 digits. You open the till with it, even offline.',
    id: '{name}, pilih PIN 4 sampai 8 angka. Dengan PIN ini Anda membuka kasir, juga saat offline.',
    fr: '{name}, choisissez un code PIN de 4 à 8 chiffres. Il ouvre la caisse, même hors ligne.',
  },
  'signin.pinNotSet': {
    en: 'The till is set up but your PIN was not saved. Set it in the dashboard: Settings › Employees.',
    id: 'Kasir sudah siap, tetapi PIN Anda tidak tersimpan. Atur di dashboard: Pengaturan › Karyawan.',
    fr: 'La caisse est configurée mais votre code PIN n’a pas été enregistré. Définissez-le dans le dashboard : Réglages › Employés.',
  },
} satisfies TextRows
