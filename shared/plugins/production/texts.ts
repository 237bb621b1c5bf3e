import type { TextRows } from '../../core/texts.ts'

/** Texts of the preparation stations and their slips. */
export const texts = {
  'plugin.production.name': { en: 'Production', id: 'Produksi', fr: 'Production' },
  'plugin.production.description': {
    en: 'Configurable preparation stations (kitchen, bar, pastry…), category/item routing, one slip per station, automatic cancellation and table-change slips.',
    id: 'Stasiun persiapan yang bisa diatur (dapur, bar, pastry…), rute per kategori/produk, satu bon per stasiun, bon pembatalan dan pindah meja otomatis.',
    fr: 'Postes de préparation configurables (cuisine, bar, pâtisserie…), routage par catégorie ou article, un bon par poste, bons d’annulation et de changement de table automatiques.',
  },
  'plugin.production.setting.defaultStationId': {
    en: 'Default station (id) for items without a route',
    id: 'Stasiun bawaan (ID) untuk produk tanpa rute',
    fr: 'Poste (identifiant) des articles sans routage',
  },
  'plugin.production.setting.autoSlips': {
    en: 'Send cancellation and table-change slips automatically',
    id: 'Kirim bon pembatalan dan pindah meja secara otomatis',
    fr: 'Envoyer automatiquement les bons d’annulation et de changement de table',
  },
  'plugin.production.setting.autoPrint': {
    en: "Print each new slip on its station's printer",
    id: 'Cetak tiap bon baru di printer stasiunnya',
    fr: 'Imprimer chaque nouveau bon sur l’imprimante de son poste',
  },
  'plugin.production.setting.sentCounters': {
    en: 'Keep what each line already sent (a second send prints only the difference)',
    id: 'Simpan yang sudah dikirim tiap baris (kiriman kedua hanya mencetak selisihnya)',
    fr: 'Garder ce que chaque ligne a déjà envoyé (un second envoi n’imprime que la différence)',
  },
  'plugin.production.setting.sendOnPayment': {
    en: 'Send a counter sale to its stations when it is paid',
    id: 'Kirim penjualan langsung ke stasiunnya saat dibayar',
    fr: 'Envoyer une vente au comptoir à ses postes dès son paiement',
  },

  // Sending a ticket
  'plugin.production.saveSend': { en: 'Save & send', id: 'Simpan & kirim', fr: 'Enregistrer et envoyer' },
  'plugin.production.auto.done': {
    en: 'Automatic slip to {stations}',
    id: 'Bon otomatis ke {stations}',
    fr: 'Bon automatique vers {stations}',
  },
  'plugin.production.send.title': { en: 'Send to stations', id: 'Kirim ke stasiun', fr: 'Envoyer aux postes' },
  'plugin.production.send.submit': { en: 'Send', id: 'Kirim', fr: 'Envoyer' },
  'plugin.production.send.nothing': {
    en: 'Nothing new to send.',
    id: 'Tidak ada yang baru untuk dikirim.',
    fr: 'Rien de nouveau à envoyer.',
  },
  'plugin.production.send.direct': {
    en: 'Served directly (no slip): {items}',
    id: 'Disajikan langsung (tanpa bon): {items}',
    fr: 'Servi directement (sans bon) : {items}',
  },
  'plugin.production.send.cancel': { en: 'Cancel: {items}', id: 'Batal: {items}', fr: 'Annuler : {items}' },
  'plugin.production.send.move': {
    en: 'Moved: {from} → {to}',
    id: 'Pindah: {from} → {to}',
    fr: 'Déplacé : {from} → {to}',
  },
  'plugin.production.send.update': { en: 'Note changed', id: 'Catatan diubah', fr: 'Note modifiée' },
  'plugin.production.send.done': { en: 'Sent to {stations}', id: 'Dikirim ke {stations}', fr: 'Envoyé à {stations}' },
  'plugin.production.send.unheard': {
    en: 'No connection: {stations} will only see this once this device is back online. Tell them yourself.',
    id: 'Tanpa koneksi: {stations} baru melihatnya setelah perangkat ini tersambung lagi. Sampaikan langsung.',
    fr: 'Pas de connexion : {stations} ne le verra qu’au retour du réseau sur cet appareil. Prévenez de vive voix.',
  },
  'plugin.production.send.unprinted': {
    en: 'Not printed: {stations}. Print it at a till with a printer, or from the kitchen page.',
    id: 'Tidak tercetak: {stations}. Cetak di kasir yang ada printernya, atau dari halaman Dapur.',
    fr: 'Non imprimé : {stations}. Imprimez sur une caisse avec imprimante, ou depuis la page Cuisine.',
  },
  'plugin.production.send.holdTitle': {
    en: 'Hold until released',
    id: 'Tahan sampai dilepas',
    fr: 'Retenir jusqu’à l’envoi',
  },
  'plugin.production.unsent.title': {
    en: 'Not sent to the kitchen',
    id: 'Belum dikirim ke dapur',
    fr: 'Pas envoyé en cuisine',
  },
  'plugin.production.unsent.mark': { en: 'Not sent', id: 'Belum dikirim', fr: 'Pas envoyé' },
  'plugin.production.unsent.send': { en: 'Send now', id: 'Kirim sekarang', fr: 'Envoyer' },
  'plugin.production.unsent.saveFirst': {
    en: 'Save the ticket with “{button}” first.',
    id: 'Simpan dulu pesanannya dengan “{button}”.',
    fr: 'Enregistrez d’abord le ticket avec « {button} ».',
  },
  'plugin.production.send.hold': { en: 'Hold {item}', id: 'Tahan {item}', fr: 'Retenir {item}' },
  'plugin.production.send.held': { en: 'Held: {items}', id: 'Ditahan: {items}', fr: 'Retenu : {items}' },
  'plugin.production.send.release': {
    en: 'Send held lines',
    id: 'Kirim yang ditahan',
    fr: 'Envoyer les lignes retenues',
  },
  'plugin.production.send.released': {
    en: 'Held lines sent to {stations}',
    id: 'Hidangan yang ditahan dikirim ke {stations}',
    fr: 'Lignes retenues envoyées à {stations}',
  },
  'plugin.production.send.allergy': {
    en: 'Allergies of the table',
    id: 'Alergi meja ini',
    fr: 'Allergies de la table',
  },
  'plugin.production.send.allergySubmit': { en: 'Send the allergy', id: 'Kirim alergi', fr: 'Envoyer l’allergie' },
  'plugin.production.send.allergyNote': { en: 'Allergy note', id: 'Catatan alergi', fr: 'Note d’allergie' },
  'plugin.production.send.allergyHelp': {
    en: 'Printed at the head of every slip.',
    id: 'Dicetak di bagian atas tiap bon.',
    fr: 'Imprimée en tête de chaque bon.',
  },
  'plugin.production.message.open': { en: 'Message to stations', id: 'Pesan ke stasiun', fr: 'Message aux postes' },
  'plugin.production.message.text': { en: 'Message', id: 'Pesan', fr: 'Message' },
  'plugin.production.message.submit': { en: 'Send message', id: 'Kirim pesan', fr: 'Envoyer le message' },
  'plugin.production.message.done': {
    en: 'Message sent to {stations}',
    id: 'Pesan dikirim ke {stations}',
    fr: 'Message envoyé à {stations}',
  },

  // Printing the slips
  'plugin.production.print.done': { en: 'Printed: {stations}', id: 'Dicetak: {stations}', fr: 'Imprimé : {stations}' },
  'plugin.production.print.failed': {
    en: 'Not printed: {stations}. See Prints to check.',
    id: 'Tidak tercetak: {stations}. Periksa di Cetakan.',
    fr: 'Non imprimé : {stations}. Voir Impressions à vérifier.',
  },
  'plugin.production.print.badge': { en: 'Not printed', id: 'Tidak tercetak', fr: 'Non imprimé' },
  'plugin.production.print.title': { en: 'Slips not printed', id: 'Bon tidak tercetak', fr: 'Bons non imprimés' },
  'plugin.production.print.retry': { en: 'Retry', id: 'Coba lagi', fr: 'Réessayer' },
  'plugin.production.print.reprint': { en: 'Reprint', id: 'Cetak ulang', fr: 'Réimprimer' },

  // Setting up the stations
  'plugin.production.stations.title': {
    en: 'Preparation stations',
    id: 'Stasiun persiapan',
    fr: 'Postes de préparation',
  },
  'plugin.production.stations.sub': {
    en: 'Active stations: {count}',
    id: 'Stasiun aktif: {count}',
    fr: 'Postes actifs : {count}',
  },
  'plugin.production.stations.notice': {
    en: 'On send, a ticket is split into one slip per station, with only what is new or cancelled.',
    id: 'Saat dikirim, pesanan dipecah menjadi satu bon per stasiun, hanya berisi yang baru atau dibatalkan.',
    fr: 'À l’envoi, un ticket est réparti en un bon par poste, avec seulement ce qui est nouveau ou annulé.',
  },
  'plugin.production.stations.categoryCount': {
    en: 'Categories: {count}',
    id: 'Kategori: {count}',
    fr: 'Catégories : {count}',
  },
  'plugin.production.stations.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'plugin.production.stations.inactive': { en: 'Off', id: 'Nonaktif', fr: 'Désactivé' },
  'plugin.production.stations.add': { en: 'Add a station', id: 'Tambah stasiun', fr: 'Ajouter un poste' },
  'plugin.production.stations.newTitle': { en: 'New station', id: 'Stasiun baru', fr: 'Nouveau poste' },
  'plugin.production.stations.editTitle': { en: 'Edit station', id: 'Ubah stasiun', fr: 'Modifier le poste' },
  'plugin.production.stations.name': { en: 'Station name', id: 'Nama stasiun', fr: 'Nom du poste' },
  'plugin.production.stations.nameRequired': {
    en: 'Enter the station name.',
    id: 'Isi nama stasiun.',
    fr: 'Saisissez le nom du poste.',
  },
  'plugin.production.stations.categories': {
    en: 'Categories sent to this station',
    id: 'Kategori yang dikirim ke stasiun ini',
    fr: 'Catégories envoyées à ce poste',
  },
  'plugin.production.stations.categoriesHelp': {
    en: 'An item can name other stations in its own sheet.',
    id: 'Produk dapat menentukan stasiun lain di lembarnya sendiri.',
    fr: 'Un article peut désigner d’autres postes dans sa propre fiche.',
  },
  'plugin.production.stations.noCategories': {
    en: 'No category yet.',
    id: 'Belum ada kategori.',
    fr: 'Aucune catégorie pour l’instant.',
  },
  'plugin.production.stations.printer': {
    en: 'Printer on this device',
    id: 'Printer di perangkat ini',
    fr: 'Imprimante sur cet appareil',
  },
  'plugin.production.stations.printerHelp': {
    en: 'Kept on this device only: each till picks its own printer.',
    id: 'Hanya disimpan di perangkat ini: tiap perangkat punya pilihan printer sendiri.',
    fr: 'Gardée sur cet appareil seulement : chaque caisse choisit son imprimante.',
  },
  'plugin.production.stations.printerBrowser': {
    en: 'No hardware bridge on this device: slips print from the kitchen screen through the system dialog.',
    id: 'Perangkat ini tidak bisa mencetak langsung: bon dicetak dari layar dapur lewat dialog cetak.',
    fr: 'Cet appareil n’imprime pas directement : les bons s’impriment depuis l’écran de cuisine par la fenêtre d’impression.',
  },
  'plugin.production.stations.profileDefault': { en: 'Main printer', id: 'Printer utama', fr: 'Imprimante principale' },
  'plugin.production.stations.network': {
    en: 'Network printer (IP:port)',
    id: 'Printer jaringan (IP:port)',
    fr: 'Imprimante réseau (IP:port)',
  },
  'plugin.production.stations.networkHelp': {
    en: 'E.g. 192.168.1.50:9100. Every till prints there; empty = the printer of each device.',
    id: 'Mis. 192.168.1.50:9100. Semua kasir mencetak di sana; kosong = printer tiap perangkat.',
    fr: 'Ex. 192.168.1.50:9100. Toutes les caisses y impriment ; vide = l’imprimante de chaque appareil.',
  },
  'plugin.production.stations.copies': { en: 'Copies', id: 'Jumlah salinan', fr: 'Exemplaires' },
  'plugin.production.stations.itemMode': {
    en: 'One slip per item',
    id: 'Satu bon per produk',
    fr: 'Un bon par article',
  },
  'plugin.production.stations.expo': {
    en: 'Pass: receives a recap of every station',
    id: 'Checker: menerima rekap semua stasiun',
    fr: 'Passe : reçoit un récapitulatif de tous les postes',
  },
  'plugin.production.stations.default': { en: 'Default station', id: 'Stasiun bawaan', fr: 'Poste par défaut' },
  'plugin.production.stations.defaultHelp': {
    en: 'For items whose category names no station.',
    id: 'Untuk produk yang kategorinya tidak menentukan stasiun.',
    fr: 'Pour les articles dont la catégorie ne désigne aucun poste.',
  },
  'plugin.production.stations.delete': { en: 'Delete station', id: 'Hapus stasiun', fr: 'Supprimer le poste' },
  'plugin.production.stations.saved': { en: 'Station saved', id: 'Stasiun disimpan', fr: 'Poste enregistré' },
  'plugin.production.stations.deleted': { en: 'Station deleted', id: 'Stasiun dihapus', fr: 'Poste supprimé' },

  // Stations of one item
  'plugin.production.item.title': { en: 'Preparation stations', id: 'Stasiun persiapan', fr: 'Postes de préparation' },
  'plugin.production.item.help': {
    en: 'No station on: served directly, no slip.',
    id: 'Tanpa stasiun: disajikan langsung, tanpa bon.',
    fr: 'Aucun poste activé : servi directement, sans bon.',
  },
  'plugin.production.item.inherit': {
    en: 'Follow the category ({stations})',
    id: 'Ikuti kategori ({stations})',
    fr: 'Suivre la catégorie ({stations})',
  },
  'plugin.production.item.direct': { en: 'served directly', id: 'disajikan langsung', fr: 'servi directement' },

  // Its commands, while they wait for the network
  'syncStatus.type.production.send': { en: 'Kitchen ticket', id: 'Bon dapur', fr: 'Bon de cuisine' },
  'syncStatus.type.production.release': { en: 'Kitchen ticket', id: 'Bon dapur', fr: 'Bon de cuisine' },
  'syncStatus.type.production.message': {
    en: 'Message to the kitchen',
    id: 'Pesan ke dapur',
    fr: 'Message en cuisine',
  },
  'syncStatus.type.production.printed': { en: 'Kitchen print', id: 'Cetakan dapur', fr: 'Impression en cuisine' },
  'syncStatus.type.production.reprint': {
    en: 'Copy for the kitchen',
    id: 'Salinan untuk dapur',
    fr: 'Copie pour la cuisine',
  },
} satisfies TextRows
