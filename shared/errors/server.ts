import type { TextRows } from '../core/texts.ts'

/** Refusals of the shop server: requests, photos, and the keys and webhooks of other systems. */
export const server = {
  'error.http': {
    en: 'Server error ({status}).',
    id: 'Kesalahan server ({status}).',
    fr: 'Erreur du serveur ({status}).',
  },
  'error.network': {
    en: 'The server cannot be reached. Your operations stay saved on this device.',
    id: 'Server tidak dapat dihubungi. Data Anda tetap tersimpan di perangkat ini.',
    fr: 'Serveur injoignable. Vos opérations restent enregistrées sur cet appareil.',
  },
  'error.INTERNAL_ERROR': {
    en: 'Internal server error. Your operations stay saved on this device; try again later.',
    id: 'Ada gangguan di server. Data Anda tetap tersimpan di perangkat ini; coba lagi nanti.',
    fr: 'Erreur interne du serveur. Vos opérations restent enregistrées sur cet appareil ; réessayez plus tard.',
  },
  'error.DISK_FULL': {
    en: 'The disk of the shop server is full. Your operations stay saved on this device, and are sent once there is room.',
    id: 'Disk server toko penuh. Data Anda tetap tersimpan di perangkat ini, dan dikirim setelah ada ruang.',
    fr: 'Le disque du serveur de la boutique est plein. Vos opérations restent enregistrées sur cet appareil, et partiront dès qu’il y aura de la place.',
  },
  'error.SHOP_FILE_DAMAGED': {
    en: 'The disk of the shop server damaged the shop’s file. Your operations stay saved on this device, and are sent once it is repaired: stop the server, and start it with npm start -- --leave-out-damaged',
    id: 'Disk server toko merusak file toko. Data Anda tetap tersimpan di perangkat ini, dan dikirim setelah file itu diperbaiki: hentikan server, lalu jalankan dengan npm start -- --leave-out-damaged',
    fr: 'Le disque du serveur de la boutique a endommagé le fichier de la boutique. Vos opérations restent enregistrées sur cet appareil, et partiront dès qu’il sera réparé : arrêtez le serveur, et relancez-le avec npm start -- --leave-out-damaged',
  },
  'error.CAPACITY_REACHED': {
    en: 'Tobrena is full right now. Try again later: the team has been alerted.',
    id: 'Tobrena sedang penuh. Coba lagi nanti: tim sudah diberi tahu.',
    fr: 'Tobrena est plein pour le moment. Réessayez plus tard : l’équipe est prévenue.',
  },
  'error.RATE_LIMITED': {
    en: 'Too many attempts. Wait a moment and try again.',
    id: 'Terlalu banyak percobaan. Tunggu sebentar lalu coba lagi.',
    fr: 'Trop d’essais. Patientez un instant et réessayez.',
  },
  'error.NOT_FOUND': {
    en: 'Not found on the server.',
    id: 'Tidak ditemukan di server.',
    fr: 'Introuvable sur le serveur.',
  },
  'error.INVALID_BODY': {
    en: 'The data sent is incomplete. Update the app.',
    id: 'Data yang dikirim tidak lengkap. Perbarui aplikasi.',
    fr: 'Les données envoyées sont incomplètes. Mettez l’application à jour.',
  },
  'error.BODY_TOO_LARGE': {
    en: 'The data sent is too large.',
    id: 'Data yang dikirim terlalu besar.',
    fr: 'Les données envoyées sont trop volumineuses.',
  },
  'error.INVALID_JSON': {
    en: 'The data sent cannot be read. Update the app.',
    id: 'Data yang dikirim tidak terbaca. Perbarui aplikasi.',
    fr: 'Les données envoyées sont illisibles. Mettez l’application à jour.',
  },
  'error.INVALID_COMMAND': {
    en: 'Invalid operation. Update the app.',
    id: 'Data tidak valid. Perbarui aplikasi.',
    fr: 'Opération invalide. Mettez l’application à jour.',
  },
  'error.INVALID_COMMANDS': {
    en: 'Invalid list of operations. Update the app.',
    id: 'Daftar data tidak valid. Perbarui aplikasi.',
    fr: 'Liste d’opérations invalide. Mettez l’application à jour.',
  },
  'error.INVALID_ENTITY': {
    en: 'Unknown kind of data. Update the app.',
    id: 'Jenis data tidak dikenal. Perbarui aplikasi.',
    fr: 'Type de données inconnu. Mettez l’application à jour.',
  },
  'error.INVALID_STORE': {
    en: 'Invalid store. Choose another one.',
    id: 'Toko tidak valid. Pilih yang lain.',
    fr: 'Boutique invalide. Choisissez-en une autre.',
  },
  'error.HISTORY_REWRITE_FORBIDDEN': {
    en: 'Recorded history cannot be rewritten: record a correction instead.',
    id: 'Riwayat yang tercatat tidak dapat ditulis ulang: catat koreksi saja.',
    fr: 'L’historique enregistré ne peut pas être réécrit : enregistrez plutôt une correction.',
  },
  'error.ORIGIN_REQUIRED': {
    en: 'This request does not say where it comes from. Open the app from its usual address.',
    id: 'Permintaan ini tidak menyebut asalnya. Buka aplikasi dari alamat biasanya.',
    fr: 'Cette demande n’indique pas son origine. Ouvrez l’application depuis son adresse habituelle.',
  },
  'error.ORIGIN_DENIED': {
    en: 'This address may not use the server. Open the app from its usual address.',
    id: 'Alamat ini tidak boleh memakai server. Buka aplikasi dari alamat biasanya.',
    fr: 'Cette adresse ne peut pas utiliser le serveur. Ouvrez l’application depuis son adresse habituelle.',
  },
  'error.INVALID_MEDIA': {
    en: 'Unsupported image format or invalid file.',
    id: 'Format gambar tidak didukung atau file tidak valid.',
    fr: 'Format d’image non pris en charge ou fichier invalide.',
  },
  'error.INVALID_IMAGE': {
    en: 'Invalid image. Choose another photo.',
    id: 'Gambar tidak valid. Pilih foto lain.',
    fr: 'Image invalide. Choisissez une autre photo.',
  },
  'error.INVALID_MEDIA_ID': {
    en: 'Invalid photo reference.',
    id: 'Referensi foto tidak valid.',
    fr: 'Référence de photo invalide.',
  },
  'error.MEDIA_NOT_FOUND': {
    en: 'Photo not found on the server.',
    id: 'Foto tidak ditemukan di server.',
    fr: 'Photo introuvable sur le serveur.',
  },
  'error.MEDIA_FORBIDDEN': {
    en: 'You do not have access to this photo.',
    id: 'Anda tidak punya akses ke foto ini.',
    fr: 'Vous n’avez pas accès à cette photo.',
  },
  'error.MEDIA_TOO_LARGE': { en: 'The file exceeds 1 MB.', id: 'File melebihi 1 MB.', fr: 'Le fichier dépasse 1 Mo.' },
  'error.MEDIA_TYPE_UNSUPPORTED': {
    en: 'Invalid PDF or file type not allowed here.',
    id: 'PDF tidak valid atau jenis file tidak diizinkan di sini.',
    fr: 'PDF invalide ou type de fichier non autorisé ici.',
  },
  'error.API_KEY_INVALID': { en: 'Invalid API key.', id: 'Kunci API tidak valid.', fr: 'Clé API invalide.' },
  'error.API_KEY_REVOKED': {
    en: 'This API key was revoked.',
    id: 'Kunci API ini sudah dicabut.',
    fr: 'Cette clé API a été révoquée.',
  },
  'error.API_KEY_EXPIRED': {
    en: 'This API key has expired. Create a new one.',
    id: 'Kunci API ini sudah kedaluwarsa. Buat yang baru.',
    fr: 'Cette clé API a expiré. Créez-en une nouvelle.',
  },
  'error.API_KEY_NOT_FOUND': { en: 'API key not found.', id: 'Kunci API tidak ditemukan.', fr: 'Clé API introuvable.' },
  'error.API_SCOPE_DENIED': {
    en: 'This API key does not allow this operation.',
    id: 'Kunci API ini tidak mengizinkan tindakan ini.',
    fr: 'Cette clé API ne permet pas cette opération.',
  },
  'error.API_STORE_DENIED': {
    en: 'This API key does not cover this store.',
    id: 'Kunci API ini tidak mencakup toko ini.',
    fr: 'Cette clé API ne couvre pas cette boutique.',
  },
  'error.API_RATE_LIMITED': {
    en: 'Too many API requests. Wait a moment and try again.',
    id: 'Terlalu banyak permintaan API. Tunggu sebentar lalu coba lagi.',
    fr: 'Trop de requêtes API. Patientez un instant et réessayez.',
  },
  'error.API_INVALID_REQUEST': {
    en: 'Invalid API request: {detail}',
    id: 'Permintaan API tidak valid: {detail}',
    fr: 'Requête API invalide : {detail}',
  },
  'error.API_CURSOR_INVALID': {
    en: 'Invalid page cursor. Start again from the first page.',
    id: 'Kursor halaman tidak valid. Mulai lagi dari halaman pertama.',
    fr: 'Curseur de page invalide. Reprenez depuis la première page.',
  },
  'error.API_CURSOR_EXPIRED': {
    en: 'This page cursor has expired. Start again from the first page.',
    id: 'Kursor halaman ini sudah kedaluwarsa. Mulai lagi dari halaman pertama.',
    fr: 'Ce curseur de page a expiré. Reprenez depuis la première page.',
  },
  'error.API_IDEMPOTENCY_REQUIRED': {
    en: 'This API request needs an idempotency key.',
    id: 'Permintaan API ini butuh kunci idempotensi.',
    fr: 'Cette requête API demande une clé d’idempotence.',
  },
  'error.API_VERSION_UNSUPPORTED': {
    en: 'This API version is not supported.',
    id: 'Versi API ini tidak didukung.',
    fr: 'Cette version de l’API n’est pas prise en charge.',
  },
  'error.API_REFERENCE_TAKEN': {
    en: 'This reference is already used by another record.',
    id: 'Referensi ini sudah dipakai data lain.',
    fr: 'Cette référence sert déjà à un autre enregistrement.',
  },
  'error.WEBHOOK_INVALID': {
    en: 'Invalid webhook: {detail}',
    id: 'Webhook tidak valid: {detail}',
    fr: 'Webhook invalide : {detail}',
  },
  'error.WEBHOOK_URL_INVALID': {
    en: 'Invalid webhook address: a full https address is expected.',
    id: 'Alamat webhook tidak valid: harus alamat https lengkap.',
    fr: 'Adresse de webhook invalide : une adresse https complète est attendue.',
  },
  'error.WEBHOOK_URL_FORBIDDEN': {
    en: 'This webhook address is not allowed: use a public address.',
    id: 'Alamat webhook ini tidak diizinkan: gunakan alamat publik.',
    fr: 'Cette adresse de webhook n’est pas autorisée : utilisez une adresse publique.',
  },
  'error.WEBHOOK_DISABLED': {
    en: 'This webhook is turned off.',
    id: 'Webhook ini nonaktif.',
    fr: 'Ce webhook est désactivé.',
  },
  'error.WEBHOOK_NOT_FOUND': { en: 'Webhook not found.', id: 'Webhook tidak ditemukan.', fr: 'Webhook introuvable.' },
  'error.WEBHOOK_LIMIT': {
    en: 'No more webhooks can be added. Delete one first.',
    id: 'Webhook tidak dapat ditambah lagi. Hapus satu dulu.',
    fr: 'Impossible d’ajouter un webhook. Supprimez-en un d’abord.',
  },
  'error.WEBHOOK_DELIVERY_NOT_FOUND': {
    en: 'Webhook delivery not found.',
    id: 'Pengiriman webhook tidak ditemukan.',
    fr: 'Envoi de webhook introuvable.',
  },
} satisfies TextRows
