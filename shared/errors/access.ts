import type { TextRows } from '../core/texts.ts'

/** Rights, PINs, accounts and sign-in. */
export const access = {
  'error.SERVER_COMMAND': {
    en: 'This operation is run by the server only.',
    id: 'Tindakan ini hanya dijalankan oleh server.',
    fr: 'Seul le serveur exécute cette opération.',
  },
  'error.FORBIDDEN': {
    en: 'This operation is reserved for the owner or not allowed for your role.',
    id: 'Tindakan ini khusus pemilik atau tidak diizinkan untuk peran Anda.',
    fr: 'Cette opération est réservée au propriétaire ou n’est pas permise à votre rôle.',
  },
  'error.STAFF_PERMISSION_DENIED': {
    en: 'Your role does not allow this operation.',
    id: 'Peran Anda tidak mengizinkan tindakan ini.',
    fr: 'Votre rôle ne permet pas cette opération.',
  },
  'error.DEVICE_PROFILE_FORBIDDEN': {
    en: "This device's profile does not allow this operation: do it at a till.",
    id: 'Ini tidak bisa dilakukan di perangkat ini. Lakukan di kasir.',
    fr: 'Le profil de cet appareil ne permet pas cette opération : faites-la sur une caisse.',
  },
  'error.DEVICE_STORE_MISMATCH': {
    en: 'This till is bound to another store.',
    id: 'Kasir ini terikat ke toko lain.',
    fr: 'Cette caisse est liée à une autre boutique.',
  },
  'error.CUSTOMER_FIELDS_PROTECTED': {
    en: 'A cashier can only change a customer’s name, contact details and notes.',
    id: 'Kasir hanya dapat mengubah nama, kontak dan catatan pelanggan.',
    fr: 'Un caissier ne peut modifier que le nom, les coordonnées et les notes d’un client.',
  },
  'error.LOYALTY_BALANCE_PROTECTED': {
    en: 'A cashier cannot change a customer’s points balance.',
    id: 'Kasir tidak dapat mengubah saldo poin pelanggan.',
    fr: 'Un caissier ne peut pas modifier le solde de points d’un client.',
  },
  'error.PAYMENT_QR_OWNER_ONLY': {
    en: 'Only the owner can change the payment QR code. The other settings of this method stay editable.',
    id: 'Hanya pemilik yang dapat mengubah kode QR pembayaran. Pengaturan lain metode ini tetap dapat diubah.',
    fr: 'Seul le propriétaire peut changer le code QR de paiement. Les autres réglages de ce mode restent modifiables.',
  },
  'error.RECEIPT_ADDRESS_DENIED': {
    en: "This receipt can only be sent to the sale's customer address.",
    id: 'Struk ini hanya dapat dikirim ke alamat pelanggan pada penjualan ini.',
    fr: 'Ce reçu ne peut être envoyé qu’à l’adresse du client de la vente.',
  },
  'error.BILL_REPRINT_FORBIDDEN': {
    en: 'Only a manager can print a copy of the bill in this shop.',
    id: 'Hanya manajer yang dapat mencetak salinan tagihan di toko ini.',
    fr: 'Seul un responsable peut imprimer une copie de l’addition dans cette boutique.',
  },
  'error.STOCK_REVIEW_REQUIRED': {
    en: 'Send this change from Stock movements, Stock counts or Receiving: a manager reviews it before the stock changes.',
    id: 'Kirim perubahan ini dari Mutasi stok, Hitung stok atau Penerimaan barang: manajer memeriksanya sebelum stok berubah.',
    fr: 'Envoyez ce changement depuis Mouvements de stock, Comptages ou Réception : un responsable le vérifie avant que le stock change.',
  },
  'error.APPROVAL_REQUIRED': {
    en: 'A manager must approve with their PIN.',
    id: 'Manajer harus menyetujui dengan PIN-nya.',
    fr: 'Un responsable doit approuver avec son code PIN.',
  },
  'error.APPROVAL_INVALID': {
    en: 'This person cannot approve this operation.',
    id: 'Orang ini tidak dapat menyetujui tindakan ini.',
    fr: 'Cette personne ne peut pas approuver cette opération.',
  },
  'error.APPROVAL_SELF': {
    en: 'A manager cannot approve their own operation.',
    id: 'Manajer tidak dapat menyetujui operasinya sendiri.',
    fr: 'Un responsable ne peut pas approuver sa propre opération.',
  },
  'error.APPROVER_NOT_ALLOWED': {
    en: "This person's role ceiling is below this amount: another manager must approve.",
    id: 'Batas peran orang ini di bawah nominal ini: manajer lain harus menyetujui.',
    fr: 'Le plafond du rôle de cette personne est sous ce montant : un autre responsable doit approuver.',
  },
  'error.APPROVAL_GRANT_INVALID': {
    en: 'Approval refused: the manager must sign in once online on this till.',
    id: 'Persetujuan ditolak: manajer harus pernah masuk di kasir ini saat online.',
    fr: 'Approbation refusée : le responsable doit se connecter une fois en ligne sur cette caisse.',
  },
  'error.STAFF_STORE_DENIED': {
    en: "This team member is not assigned to this till's shop.",
    id: 'Karyawan ini tidak ditugaskan di toko kasir ini.',
    fr: 'Ce membre de l’équipe n’est pas affecté à la boutique de cette caisse.',
  },
  'error.STAFF_ROLE_UNKNOWN': {
    en: 'This role does not exist or is inactive.',
    id: 'Peran ini tidak ada atau nonaktif.',
    fr: 'Ce rôle n’existe pas ou est inactif.',
  },
  'error.STORE_ROLE_NOT_ASSIGNED': {
    en: 'A shop has its own role but is no longer selected: remove its role first (Role per shop).',
    id: 'Ada toko dengan peran sendiri yang tidak dipilih lagi: hapus dulu perannya (Peran per toko).',
    fr: 'Une boutique a son propre rôle mais n’est plus choisie : retirez d’abord ce rôle (Rôle par boutique).',
  },
  'error.PERMISSION_NOT_IN_BASE': {
    en: "This right goes beyond the role's template.",
    id: 'Izin ini melampaui templat peran.',
    fr: 'Ce droit dépasse le modèle du rôle.',
  },
  'error.ROLE_IN_USE': {
    en: 'Active staff members still have this role.',
    id: 'Masih ada karyawan aktif dengan peran ini.',
    fr: 'Des membres actifs de l’équipe ont encore ce rôle.',
  },
  'error.ROLE_SYSTEM_LOCKED': {
    en: 'This built-in role keeps its template; the owner keeps every right.',
    id: 'Peran bawaan ini tetap memakai templatnya; pemilik tetap punya semua izin.',
    fr: 'Ce rôle d’origine garde son modèle ; le propriétaire garde tous les droits.',
  },
  'error.LAST_OWNER': {
    en: 'At least one active owner must remain.',
    id: 'Minimal satu pemilik harus tetap aktif.',
    fr: 'Il doit rester au moins un propriétaire actif.',
  },
  'error.INVALID_PIN': { en: 'Wrong PIN.', id: 'PIN salah.', fr: 'Code PIN incorrect.' },
  'error.PIN_LOCKED': {
    en: 'Too many wrong attempts for this account. Try again later.',
    id: 'Terlalu banyak percobaan salah untuk akun ini. Coba lagi nanti.',
    fr: 'Trop d’essais incorrects pour ce compte. Réessayez plus tard.',
  },
  'error.PIN_ALREADY_SET': {
    en: 'You already have a PIN: the till is set up, open it with your PIN.',
    id: 'Anda sudah punya PIN: kasir sudah siap, buka dengan PIN Anda.',
    fr: 'Vous avez déjà un code PIN : la caisse est prête, ouvrez-la avec ce code.',
  },
  'error.STAFF_GRANT_STORE': {
    en: 'This sign-in was opened in another shop: enter your PIN again.',
    id: 'Anda masuk di toko lain: masukkan lagi PIN Anda.',
    fr: 'Cette connexion a été ouverte dans une autre boutique : saisissez à nouveau votre code PIN.',
  },
  'error.GRANT_REVOKED': {
    en: 'Your rights changed: sign in again with your PIN.',
    id: 'Izin Anda berubah: masuk lagi dengan PIN Anda.',
    fr: 'Vos droits ont changé : reconnectez-vous avec votre code PIN.',
  },
  'error.ACCOUNT_INVALID': {
    en: 'Wrong e-mail or password.',
    id: 'Email atau kata sandi salah.',
    fr: 'E-mail ou mot de passe incorrect.',
  },
  'error.ACCOUNT_PASSWORD_INVALID': {
    en: 'Wrong account or password. No password yet? Ask the owner to set it in your sheet, or use the owner key.',
    id: 'Akun atau kata sandi salah. Belum punya kata sandi? Minta pemilik mengaturnya di data Anda, atau gunakan kunci pemilik.',
    fr: 'Compte ou mot de passe incorrect. Pas encore de mot de passe ? Demandez au propriétaire de le définir dans votre fiche, ou utilisez la clé owner.',
  },
  'error.ACCOUNT_PASSWORD_REQUIRED': {
    en: 'The dashboard asks for the account password (10 characters minimum): the PIN alone is no longer enough.',
    id: 'Dashboard meminta kata sandi akun (minimal 10 karakter): PIN saja tidak cukup lagi.',
    fr: 'Le tableau de bord demande le mot de passe du compte (10 caractères au minimum) : le code PIN seul ne suffit plus.',
  },
  'error.ACCOUNT_PASSWORD_COMMON': {
    en: 'Strangers try this password first: it is a common one, or a name of this account. Choose another one.',
    id: 'Kata sandi ini paling dulu dicoba orang lain: terlalu umum, atau sama dengan nama akun ini. Pilih yang lain.',
    fr: 'Ce mot de passe est le premier que l’on essaie : il est courant, ou c’est un nom de ce compte. Choisissez-en un autre.',
  },
  'error.ACCOUNT_PASSWORD_WEAK': {
    en: 'The password must hold 10 to 256 characters.',
    id: 'Kata sandi harus 10 sampai 256 karakter.',
    fr: 'Le mot de passe doit compter de 10 à 256 caractères.',
  },
  'error.ACCOUNT_NOT_VERIFIED': {
    en: 'This account is not validated yet: open the invitation link received by e-mail.',
    id: 'Akun ini belum diaktifkan: buka tautan undangan di email Anda.',
    fr: 'Ce compte n’est pas encore validé : ouvrez le lien d’invitation reçu par e-mail.',
  },
  'error.ACCOUNT_ORIGIN_MISSING': {
    en: "The server's public address is not set: no link can be sent.",
    id: 'Alamat publik server belum diatur: tautan tidak dapat dikirim.',
    fr: 'L’adresse publique du serveur n’est pas réglée : aucun lien ne peut être envoyé.',
  },
  'error.ACCOUNT_ROLE_DENIED': {
    en: 'Only an owner or a manager sets up a till with their account. Ask them for a device code.',
    id: 'Hanya pemilik atau manajer yang menyiapkan kasir dengan akunnya. Minta kode penyiapan kepada mereka.',
    fr: 'Seul un propriétaire ou un responsable installe une caisse avec son compte. Demandez-lui un code de configuration.',
  },
  'error.ACCESS_KEY_INVALID': { en: 'Wrong access key.', id: 'Kunci akses salah.', fr: 'Clé d’accès incorrecte.' },
  'error.TOKEN_INVALID': {
    en: 'This link is no longer valid (already used, expired or replaced). Ask for a new one.',
    id: 'Tautan ini tidak berlaku lagi (sudah dipakai, kedaluwarsa atau diganti). Minta yang baru.',
    fr: 'Ce lien n’est plus valable (déjà utilisé, expiré ou remplacé). Demandez-en un nouveau.',
  },
  'error.SESSION_EXPIRED': {
    en: 'Your session expired. Sign in again.',
    id: 'Sesi Anda sudah berakhir. Masuk lagi.',
    fr: 'Votre session a expiré. Reconnectez-vous.',
  },
  'error.SESSION_REVOKED': {
    en: 'Your session was revoked (PIN, password, role or access changed). Sign in again.',
    id: 'Sesi Anda dicabut (PIN, kata sandi, peran atau akses berubah). Masuk lagi.',
    fr: 'Votre session a été révoquée (code PIN, mot de passe, rôle ou accès modifié). Reconnectez-vous.',
  },
  'error.SESSION_INVALID': {
    en: 'Unknown session. Sign in again.',
    id: 'Sesi tidak dikenal. Masuk lagi.',
    fr: 'Session inconnue. Reconnectez-vous.',
  },
  'error.SESSION_NOT_FOUND': {
    en: 'This session has already ended.',
    id: 'Sesi ini sudah berakhir.',
    fr: 'Cette session est déjà terminée.',
  },
  'error.SESSION_ROLE_DENIED': {
    en: 'Only an owner or manager account opens the dashboard.',
    id: 'Hanya akun pemilik atau manajer yang membuka dashboard.',
    fr: 'Seul un compte propriétaire ou responsable ouvre le tableau de bord.',
  },
  'error.INVALID_SCOPE': {
    en: 'Choose a session to end.',
    id: 'Pilih sesi yang akan diakhiri.',
    fr: 'Choisissez une session à fermer.',
  },
  'error.TWO_FACTOR_INVALID': {
    en: 'Wrong or already used code.',
    id: 'Kode salah atau sudah dipakai.',
    fr: 'Code incorrect ou déjà utilisé.',
  },
  'error.TWO_FACTOR_LOCKED': {
    en: 'Too many wrong codes for this account. Try again later.',
    id: 'Terlalu banyak kode salah untuk akun ini. Coba lagi nanti.',
    fr: 'Trop de codes incorrects pour ce compte. Réessayez plus tard.',
  },
  'error.TWO_FACTOR_EXPIRED': {
    en: 'This sign-in step expired. Sign in again.',
    id: 'Langkah masuk ini sudah kedaluwarsa. Masuk lagi.',
    fr: 'Cette étape de connexion a expiré. Reconnectez-vous.',
  },
  'error.TWO_FACTOR_ACTIVE': {
    en: 'Two-step verification is already on.',
    id: 'Verifikasi dua langkah sudah aktif.',
    fr: 'La vérification en deux étapes est déjà activée.',
  },
  'error.TWO_FACTOR_OFF': {
    en: 'Two-step verification is off for this account.',
    id: 'Verifikasi dua langkah nonaktif untuk akun ini.',
    fr: 'La vérification en deux étapes est désactivée pour ce compte.',
  },
  'error.TWO_FACTOR_NOT_PENDING': {
    en: 'No 2FA setup in progress. Start again.',
    id: 'Tidak ada penyiapan 2FA yang berjalan. Mulai lagi.',
    fr: 'Aucune activation 2FA en cours. Recommencez.',
  },
  'error.TWO_FACTOR_POLICY': {
    en: '2FA is required for this account: it cannot be turned off.',
    id: '2FA wajib untuk akun ini: tidak dapat dinonaktifkan.',
    fr: 'La 2FA est obligatoire pour ce compte : elle ne peut pas être désactivée.',
  },
  'error.TWO_FACTOR_SETUP_FIRST': {
    en: 'Turn on 2FA on your own account first.',
    id: 'Aktifkan dulu 2FA di akun Anda sendiri.',
    fr: 'Activez d’abord la 2FA sur votre propre compte.',
  },
  'error.TWO_FACTOR_SETUP_IN_CONSOLE': {
    en: 'Your account must turn on two-step verification first: sign in to the dashboard in a browser, then come back.',
    id: 'Akun Anda harus mengaktifkan verifikasi dua langkah dulu: masuk ke dashboard di browser, lalu kembali.',
    fr: 'Votre compte doit d’abord activer la vérification en deux étapes : connectez-vous au dashboard dans un navigateur, puis revenez.',
  },
  'error.INVALID_TWO_FACTOR_POLICY': {
    en: 'Unknown 2FA rule.',
    id: 'Aturan 2FA tidak dikenal.',
    fr: 'Règle 2FA inconnue.',
  },
  'error.INVITE_EMAIL_TAKEN': {
    en: 'This e-mail address already belongs to an account.',
    id: 'Alamat email ini sudah dipakai akun lain.',
    fr: 'Cette adresse e-mail appartient déjà à un compte.',
  },
  'error.INVITE_NOT_PENDING': {
    en: 'This account no longer waits for an invitation.',
    id: 'Akun ini tidak lagi menunggu undangan.',
    fr: 'Ce compte n’attend plus d’invitation.',
  },
  'error.INVITE_ROLE_DENIED': {
    en: 'This role cannot be invited: it goes beyond your rights or opens no dashboard.',
    id: 'Peran ini tidak dapat diundang: melampaui izin Anda atau tidak membuka dashboard.',
    fr: 'Ce rôle ne peut pas être invité : il dépasse vos droits ou n’ouvre aucun tableau de bord.',
  },
  'error.INVITE_STORE_DENIED': {
    en: 'You can only invite into your own shops.',
    id: 'Anda hanya dapat mengundang ke toko Anda sendiri.',
    fr: 'Vous ne pouvez inviter que dans vos propres boutiques.',
  },
  'error.ENROLL_CODE_INVALID': {
    en: 'Unknown setup code. Check it or ask for a new one.',
    id: 'Kode penyiapan tidak dikenal. Periksa kodenya atau minta yang baru.',
    fr: 'Code de configuration inconnu. Vérifiez-le ou demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_EXPIRED': {
    en: 'This setup code expired (10 minutes). Ask for a new one.',
    id: 'Kode penyiapan ini sudah kedaluwarsa (10 menit). Minta yang baru.',
    fr: 'Ce code de configuration a expiré (10 minutes). Demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_USED': {
    en: 'This setup code was already used. Ask for a new one.',
    id: 'Kode penyiapan ini sudah dipakai. Minta yang baru.',
    fr: 'Ce code de configuration a déjà servi. Demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_STORE_MISMATCH': {
    en: 'This setup code belongs to another shop.',
    id: 'Kode penyiapan ini milik toko lain.',
    fr: 'Ce code de configuration appartient à une autre boutique.',
  },
  'error.ENROLL_CODE_DEVICE_TAKEN': {
    en: 'This device is already an active till. Revoke it in the dashboard first.',
    id: 'Perangkat ini sudah menjadi kasir aktif. Cabut dulu aksesnya di dashboard.',
    fr: 'Cet appareil est déjà une caisse active. Révoquez-le d’abord dans le dashboard.',
  },
  'error.ENROLL_TICKET_INVALID': {
    en: 'This sign-in is no longer valid. Sign in again.',
    id: 'Proses masuk ini tidak berlaku lagi. Masuk lagi.',
    fr: 'Cette connexion n’est plus valable. Reconnectez-vous.',
  },
  'error.ENROLL_TICKET_EXPIRED': {
    en: 'This sign-in expired (10 minutes). Sign in again.',
    id: 'Proses masuk ini sudah kedaluwarsa (10 menit). Masuk lagi.',
    fr: 'Cette connexion a expiré (10 minutes). Reconnectez-vous.',
  },
  'error.NO_ENROLLABLE_STORE': {
    en: 'Your account has no shop where it can add a till.',
    id: 'Akun Anda tidak punya toko untuk menambah kasir.',
    fr: 'Votre compte n’a aucune boutique où ajouter une caisse.',
  },
  'error.WORKSPACE_UNAVAILABLE': {
    en: 'Your workspace does not answer right now. Check the connection and try again.',
    id: 'Ruang kerja Anda sedang tidak merespons. Periksa koneksi lalu coba lagi.',
    fr: 'Votre espace ne répond pas pour le moment. Vérifiez la connexion et réessayez.',
  },
  'error.TASK_OTHER_STAFF': {
    en: 'This task is assigned to another colleague.',
    id: 'Tugas ini diberikan ke rekan lain.',
    fr: 'Cette tâche est confiée à un autre collègue.',
  },
  'error.TASK_REQUIRES_SUBMISSION': {
    en: 'Submit the matching count or reception to finish this task.',
    id: 'Kirim hitungan atau penerimaan yang sesuai untuk menyelesaikan tugas ini.',
    fr: 'Envoyez le comptage ou la réception correspondante pour terminer cette tâche.',
  },
  'error.INVALID_APPROVAL': { en: 'Invalid approval.', id: 'Persetujuan tidak valid.', fr: 'Approbation invalide.' },
  'error.INVALID_STORE_ROLE': {
    en: 'Invalid role per shop: pick an active role other than owner.',
    id: 'Peran per toko tidak valid: pilih peran aktif selain pemilik.',
    fr: 'Rôle par boutique invalide : choisissez un rôle actif autre que propriétaire.',
  },
  'error.OWNER_EXISTS': {
    en: 'This workspace already has an owner. Sign in.',
    id: 'Ruang kerja ini sudah punya pemilik. Masuk dengan akun Anda.',
    fr: 'Cet espace a déjà un propriétaire. Connectez-vous.',
  },
  'error.PIN_HASH_REQUIRED': {
    en: 'The PIN must be hashed before saving. Update the app.',
    id: 'PIN belum terlindungi, jadi tidak disimpan. Perbarui aplikasi, lalu isi lagi PIN-nya.',
    fr: 'Le code PIN n’était pas protégé : il n’est pas enregistré. Mettez l’application à jour, puis ressaisissez-le.',
  },
  'error.INVALID_PIN_HASH': {
    en: 'The PIN could not be protected. Update the app, then set it again.',
    id: 'PIN tidak dapat dilindungi. Perbarui aplikasi, lalu atur lagi PIN-nya.',
    fr: 'Le code PIN n’a pas pu être protégé. Mettez l’application à jour, puis définissez-le à nouveau.',
  },
  'error.INVALID_PIN_SALT': {
    en: 'The PIN could not be protected. Update the app, then set it again.',
    id: 'PIN tidak dapat dilindungi. Perbarui aplikasi, lalu atur lagi PIN-nya.',
    fr: 'Le code PIN n’a pas pu être protégé. Mettez l’application à jour, puis définissez-le à nouveau.',
  },
  'error.STAFF_GRANT_EXPIRED': {
    en: 'Your authorisation expired. Sign in online with your PIN.',
    id: 'Akses Anda sudah berakhir. Sambungkan ke internet, lalu masuk dengan PIN Anda.',
    fr: 'Votre autorisation a expiré. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_GRANT_INVALID': {
    en: 'Your authorisation is not valid. Sign in online with your PIN.',
    id: 'Akses Anda tidak berlaku. Sambungkan ke internet, lalu masuk dengan PIN Anda.',
    fr: 'Votre autorisation est invalide. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_GRANT_REQUIRED': {
    en: 'This operation needs your authorisation. Sign in online with your PIN.',
    id: 'Data ini butuh persetujuan Anda. Sambungkan ke internet, lalu masuk dengan PIN Anda.',
    fr: 'Cette opération demande votre autorisation. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_ACCESS_CHANGED': {
    en: 'Your access changed. Sign in online with your PIN.',
    id: 'Akses Anda berubah. Sambungkan ke internet, lalu masuk dengan PIN Anda.',
    fr: 'Votre accès a changé. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_ACTOR_MISMATCH': {
    en: 'This was recorded under another staff member. Sign in again with your PIN.',
    id: 'Ini tercatat atas nama karyawan lain. Masuk lagi dengan PIN Anda.',
    fr: 'Ceci est enregistré au nom d’un autre membre de l’équipe. Reconnectez-vous avec votre code PIN.',
  },
  'error.CARRIED_GRANT_INVALID': {
    en: 'The authorisation of this operation is not valid. Send it from its own till.',
    id: 'Persetujuan data ini tidak berlaku. Kirim dari kasirnya sendiri.',
    fr: 'L’autorisation de cette opération est invalide. Envoyez-la depuis sa propre caisse.',
  },
  'error.AUDITOR_INVALID': {
    en: 'Invalid tax office access: name, outlets or expiry date (12 months at most).',
    id: 'Akses Bapenda tidak valid: nama, toko atau tanggal kedaluwarsa (maks. 12 bulan).',
    fr: 'Accès Bapenda invalide : nom, établissements ou date d’expiration (12 mois au plus).',
  },
  'error.AUDITOR_NOT_FOUND': {
    en: 'Tax office access not found.',
    id: 'Akses Bapenda tidak ditemukan.',
    fr: 'Accès Bapenda introuvable.',
  },
  'error.AUDITOR_SCOPE': {
    en: 'This tax office access does not cover this outlet.',
    id: 'Akses Bapenda ini tidak mencakup toko ini.',
    fr: 'Cet accès Bapenda ne couvre pas cet établissement.',
  },
  'error.AUDITOR_TOKEN_INVALID': {
    en: 'Invalid tax office access. Check that the token is complete, from its first letters on.',
    id: 'Akses Bapenda tidak valid. Pastikan token lengkap sejak huruf pertamanya.',
    fr: 'Accès Bapenda invalide. Vérifiez que le jeton est complet, dès ses premières lettres.',
  },
  'error.AUDITOR_TOKEN_REVOKED': {
    en: 'This tax office access was revoked.',
    id: 'Akses Bapenda ini sudah dicabut.',
    fr: 'Cet accès Bapenda a été révoqué.',
  },
  'error.AUDITOR_TOKEN_EXPIRED': {
    en: 'This tax office access has expired.',
    id: 'Akses Bapenda ini sudah kedaluwarsa.',
    fr: 'Cet accès Bapenda a expiré.',
  },
} satisfies TextRows
