import type { TextRows } from '../core/texts.ts'

/** The device: its store, sync, relay, printers and updates. */
export const device = {
  'error.COMMAND_REJECTED': {
    en: 'The server rejected this operation.',
    id: 'Server menolak data ini.',
    fr: 'Le serveur a refusé cette opération.',
  },
  'error.RECEIPT_PREFIX_TAKEN': {
    en: 'This receipt prefix belongs to another till of the instance: the till receives its own prefix and renumbers its pending sales by itself.',
    id: 'Prefiks struk ini milik kasir lain: kasir ini akan menerima prefiksnya sendiri dan memberi nomor baru pada penjualan yang tertunda.',
    fr: 'Ce préfixe de reçu appartient à une autre caisse : celle-ci reçoit son propre préfixe et renumérote seule ses ventes en attente.',
  },
  'error.OTHER_SHOP': {
    en: 'This server belongs to another shop. Nothing was sent to it: reconnect this device to its own server. If that is gone for good, export a backup here, then disconnect.',
    id: 'Server ini milik toko lain. Tidak ada yang dikirim ke sana: hubungkan kembali perangkat ini ke servernya sendiri. Jika server itu hilang untuk selamanya, ekspor cadangan di sini, lalu keluar.',
    fr: 'Ce serveur est celui d’une autre boutique. Rien ne lui a été envoyé : reconnectez cet appareil à son propre serveur. Si celui-ci est perdu pour de bon, exportez une sauvegarde ici, puis déconnectez l’appareil.',
  },
  'error.OFFLINE_FORBIDDEN': {
    en: 'This ticket is shared: paying, splitting, merging or deleting it needs the relay till or the server. Try again when one of them is reachable.',
    id: 'Pesanan ini dipakai bersama: membayar, memisah, menggabung atau menghapusnya butuh kasir penghubung atau server. Coba lagi saat salah satunya terhubung.',
    fr: 'Ce ticket est partagé entre plusieurs appareils : le payer, le diviser, le fusionner ou le supprimer demande la caisse relais ou le serveur. Réessayez quand l’un des deux est joignable.',
  },
  'error.UNAUTHORIZED': {
    en: 'You are not signed in. Sign in again.',
    id: 'Anda belum masuk. Masuk lagi.',
    fr: 'Vous n’êtes pas connecté. Reconnectez-vous.',
  },
  'error.RELAY_UNREACHABLE': {
    en: 'The relay till does not answer. Nothing was saved; try again.',
    id: 'Kasir penghubung tidak merespons. Tidak ada yang disimpan; coba lagi.',
    fr: 'La caisse relais ne répond pas. Rien n’a été enregistré ; réessayez.',
  },
  'error.RELAY_UNAUTHORIZED': {
    en: 'This till is not registered with the relay till. Connect it to the server once.',
    id: 'Kasir ini belum terdaftar di kasir penghubung. Hubungkan sekali ke server.',
    fr: 'Cette caisse n’est pas inscrite auprès de la caisse relais. Connectez-la une fois au serveur.',
  },
  'error.RELAY_UNSUPPORTED': {
    en: 'This device cannot join the local relay. Update the app.',
    id: 'Perangkat ini tidak dapat memakai kasir penghubung. Perbarui aplikasi.',
    fr: 'Cet appareil ne peut pas rejoindre le relais local. Mettez l’application à jour.',
  },
  'error.RELAY_GAP': {
    en: 'This till missed some operations: it is catching up. Try again in a moment.',
    id: 'Kasir ini tertinggal beberapa data: sedang menyusul. Coba lagi sebentar lagi.',
    fr: 'Cette caisse a manqué des opérations : elle se met à jour. Réessayez dans un instant.',
  },
  'error.RELAY_TYPE_FORBIDDEN': {
    en: 'This operation does not go through the relay till. Try again when the server is reachable.',
    id: 'Ini tidak bisa lewat kasir penghubung. Coba lagi saat server terhubung.',
    fr: 'Cette opération ne passe pas par la caisse relais. Réessayez quand le serveur est joignable.',
  },
  'error.RELAY_STORAGE_FAILED': {
    en: 'The relay till could not save this operation. Nothing was saved; try again.',
    id: 'Kasir penghubung gagal menyimpan data. Tidak ada yang disimpan; coba lagi.',
    fr: 'La caisse relais n’a pas pu enregistrer cette opération. Rien n’a été enregistré ; réessayez.',
  },
  'error.RELAY_DEVICE_INVALID': {
    en: 'This device is not an active till of the shop. Choose another one as relay.',
    id: 'Perangkat ini bukan kasir aktif toko ini. Pilih yang lain sebagai kasir penghubung.',
    fr: 'Cet appareil n’est pas une caisse active de la boutique. Choisissez-en un autre comme relais.',
  },
  'error.RELAY_KEY_INVALID': {
    en: 'The relay key of this till is not valid. Update the app, then connect it to the server again.',
    id: 'Kasir ini belum bisa memakai kasir penghubung. Perbarui aplikasi, lalu hubungkan lagi ke server.',
    fr: 'La clé relais de cette caisse est invalide. Mettez l’application à jour, puis reconnectez-la au serveur.',
  },
  'error.COMMAND_CONFLICT': {
    en: 'This operation was already recorded with other content. Sync the till.',
    id: 'Data ini sudah tercatat dengan isi lain. Sinkronkan kasir.',
    fr: 'Cette opération est déjà enregistrée avec un autre contenu. Synchronisez la caisse.',
  },
  'error.CARRIED_TYPE_FORBIDDEN': {
    en: 'A till cannot send this operation for another till. Connect the other till to the server.',
    id: 'Kasir tidak dapat mengirim data ini untuk kasir lain. Hubungkan kasir itu ke server.',
    fr: 'Une caisse ne peut pas envoyer cette opération pour une autre. Connectez l’autre caisse au serveur.',
  },
  'error.INVALID_DEVICE': {
    en: 'Unknown device. Set this till up again.',
    id: 'Perangkat tidak dikenal. Siapkan lagi kasir ini.',
    fr: 'Appareil inconnu. Configurez à nouveau cette caisse.',
  },
  'error.DEVICE_NOT_FOUND': { en: 'Device not found.', id: 'Perangkat tidak ditemukan.', fr: 'Appareil introuvable.' },
  'error.INVALID_DEVICE_PROFILE': {
    en: 'Unknown device profile.',
    id: 'Profil perangkat tidak dikenal.',
    fr: 'Profil d’appareil inconnu.',
  },
  'error.FLEET_TOKEN_SCOPE': {
    en: 'This access does not cover this device.',
    id: 'Akses ini tidak mencakup perangkat ini.',
    fr: 'Cet accès ne couvre pas cet appareil.',
  },
  'error.CLIENT_TOO_OLD': {
    en: 'This app is too old for this server: update it. Operations stay on the till.',
    id: 'Versi aplikasi ini sudah usang untuk server ini: perbarui. Data tetap tersimpan di kasir.',
    fr: 'Cette application est trop ancienne pour ce serveur : mettez-la à jour. Les opérations restent sur la caisse.',
  },
} satisfies TextRows
