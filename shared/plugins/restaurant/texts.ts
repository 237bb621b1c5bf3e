import type { TextRows } from '../../core/texts.ts'

/** Texts of the floor: tables by zone, covers, table moves and merges. */
export const texts = {
  'plugin.restaurant.name': { en: 'Restaurant', id: 'Restoran', fr: 'Restaurant' },
  'plugin.restaurant.description': {
    en: 'Tables by zone: capacity, covers, table moves and merges with a price preview.',
    id: 'Meja per zona: kapasitas, jumlah tamu, pindah dan gabung meja dengan pratinjau harga.',
    fr: 'Tables par zone : capacité, couverts, changements et fusions de tables avec aperçu du prix.',
  },
  'plugin.restaurant.off': {
    en: 'The Restaurant plugin is off for this store: named tickets stay available on the Tickets page.',
    id: 'Plugin Restoran nonaktif untuk toko ini: pesanan bernama tetap tersedia di halaman Pesanan tersimpan.',
    fr: 'Le plugin Restaurant est désactivé pour cette boutique : les tickets nommés restent disponibles dans la page Tickets ouverts.',
  },
  'plugin.restaurant.setting.claimMinutes': {
    en: 'Minutes a table stays taken when opened on a device',
    id: 'Lama meja dipegang satu perangkat (menit)',
    fr: 'Une table ouverte reste prise (min)',
  },
  'plugin.restaurant.setting.askCovers': {
    en: 'Ask the covers when a table is opened',
    id: 'Tanyakan jumlah tamu saat meja dibuka',
    fr: 'Demander les couverts à l’ouverture d’une table',
  },

  // Floor page
  'plugin.restaurant.subtitle': {
    en: '{free} of {total} tables free',
    id: '{free} dari {total} meja kosong',
    fr: 'Tables libres : {free} sur {total}',
  },
  'plugin.restaurant.empty': {
    en: 'No tables yet. Add a zone, then its tables.',
    id: 'Belum ada meja. Tambahkan zona, lalu mejanya.',
    fr: 'Aucune table pour l’instant. Ajoutez une zone, puis ses tables.',
  },
  'plugin.restaurant.setup': { en: 'Set up tables', id: 'Atur meja', fr: 'Configurer les tables' },
  'plugin.restaurant.zone': { en: 'Zone', id: 'Zona', fr: 'Zone' },
  'plugin.restaurant.allZones': { en: 'All', id: 'Semua', fr: 'Toutes' },
  'plugin.restaurant.freeSeats': {
    en: 'Free · {capacity} seats',
    id: 'Kosong · {capacity} kursi',
    fr: 'Libre · {capacity} places',
  },
  'plugin.restaurant.covers': { en: 'Covers: {covers}', id: 'Tamu: {covers}', fr: 'Couverts : {covers}' },
  'plugin.restaurant.coversOf': {
    en: '{covers}/{capacity} covers',
    id: '{covers}/{capacity} tamu',
    fr: '{covers}/{capacity} couverts',
  },
  'plugin.restaurant.minutes': { en: '{minutes} min', id: '{minutes} mnt', fr: '{minutes} min' },
  'plugin.restaurant.billGiven': { en: 'Bill given', id: 'Tagihan diberikan', fr: 'Addition remise' },
  'plugin.restaurant.allPaid': { en: 'All paid', id: 'Sudah lunas', fr: 'Tout est payé' },
  'plugin.restaurant.paidHelp': {
    en: 'All paid: complete it to free the table',
    id: 'Sudah lunas: selesaikan agar meja kosong lagi',
    fr: 'Tout est payé : terminez-le pour libérer la table',
  },
  'plugin.restaurant.claimedBy': {
    en: 'Taken by {name} until {time}',
    id: 'Dipegang {name} sampai {time}',
    fr: 'Prise par {name} jusqu’à {time}',
  },
  'plugin.restaurant.openedBy': { en: 'Opened by {name}', id: 'Dibuka oleh {name}', fr: 'Ouverte par {name}' },
  'plugin.restaurant.notYours': {
    en: 'This table is served by {name}.',
    id: 'Meja ini dilayani {name}.',
    fr: 'Cette table est servie par {name}.',
  },

  // One table
  'plugin.restaurant.start': { en: 'Open table', id: 'Buka meja', fr: 'Ouvrir la table' },
  'plugin.restaurant.open': { en: 'Open the ticket', id: 'Buka pesanan', fr: 'Ouvrir le ticket' },
  'plugin.restaurant.openHelp': {
    en: 'The table is taken in your name for {minutes} min',
    id: 'Meja dipegang atas nama Anda selama {minutes} mnt',
    fr: 'La table est prise à votre nom pour {minutes} min',
  },
  'plugin.restaurant.coversTitle': { en: 'Covers · {name}', id: 'Tamu · {name}', fr: 'Couverts · {name}' },
  'plugin.restaurant.coversOther': {
    en: 'Other number (0 = skip)',
    id: 'Jumlah lain (0 = lewati)',
    fr: 'Autre nombre (0 = passer)',
  },
  'plugin.restaurant.coversEdit': { en: 'Change covers', id: 'Ubah jumlah tamu', fr: 'Modifier les couverts' },
  'plugin.restaurant.coversSaved': { en: 'Covers: {covers}', id: 'Tamu: {covers}', fr: 'Couverts : {covers}' },
  'plugin.restaurant.move': {
    en: 'Move or merge table',
    id: 'Pindah atau gabung meja',
    fr: 'Changer ou fusionner la table',
  },
  'plugin.restaurant.moveHelp': {
    en: 'Price preview before you confirm',
    id: 'Pratinjau harga sebelum Anda konfirmasi',
    fr: 'Aperçu du prix avant de confirmer',
  },

  // Moving and merging
  'plugin.restaurant.moveTitle': { en: 'Move {name} to…', id: 'Pindahkan {name} ke…', fr: 'Déplacer {name} vers…' },
  'plugin.restaurant.occupiedBy': {
    en: 'Occupied · {count} ticket(s) · {total}',
    id: 'Terisi · {count} pesanan · {total}',
    fr: { one: 'Occupée · {count} ticket · {total}', other: 'Occupée · {count} tickets · {total}' },
  },
  'plugin.restaurant.occupiedTitle': { en: '{name} is occupied', id: '{name} sudah terisi', fr: '{name} est occupée' },
  'plugin.restaurant.mergeInto': { en: 'Merge into {name}', id: 'Gabung ke {name}', fr: 'Fusionner avec {name}' },
  'plugin.restaurant.keepTwo': { en: 'Keep two bills', id: 'Tetap dua tagihan', fr: 'Garder deux additions' },
  'plugin.restaurant.keepTwoHelp': {
    en: 'Both tickets on the same table',
    id: 'Kedua pesanan di meja yang sama',
    fr: 'Les deux tickets sur la même table',
  },
  'plugin.restaurant.previewMove': {
    en: 'Table move preview',
    id: 'Pratinjau pindah meja',
    fr: 'Aperçu du changement de table',
  },
  'plugin.restaurant.previewMerge': {
    en: 'Table merge preview',
    id: 'Pratinjau gabung meja',
    fr: 'Aperçu de la fusion des tables',
  },
  'plugin.restaurant.mergeOffline': {
    en: 'Merging tables needs the connection: reconnect, then try again.',
    id: 'Gabung meja memerlukan koneksi: sambungkan lagi, lalu coba lagi.',
    fr: 'Fusionner des tables demande la connexion : reconnectez-vous, puis réessayez.',
  },
  'plugin.restaurant.before': { en: 'Total before', id: 'Total sebelum', fr: 'Total avant' },
  'plugin.restaurant.after': { en: 'Total after', id: 'Total sesudah', fr: 'Total après' },
  'plugin.restaurant.delta': { en: 'Difference', id: 'Selisih', fr: 'Différence' },
  'plugin.restaurant.confirmMove': { en: 'Move', id: 'Pindahkan', fr: 'Déplacer' },
  'plugin.restaurant.confirmMerge': { en: 'Merge', id: 'Gabungkan', fr: 'Fusionner' },
  'plugin.restaurant.moved': { en: 'Moved to {name}.', id: 'Dipindahkan ke {name}.', fr: 'Déplacé vers {name}.' },
  'plugin.restaurant.merged': { en: 'Tables merged.', id: 'Meja digabung.', fr: 'Tables fusionnées.' },
  'plugin.restaurant.orderType': { en: 'Type {value}', id: 'Jenis {value}', fr: 'Type {value}' },
  'plugin.restaurant.note.rename': {
    en: 'Ticket name: {from} → {to}',
    id: 'Nama pesanan: {from} → {to}',
    fr: 'Nom du ticket : {from} → {to}',
  },
  'plugin.restaurant.note.pricesKept': {
    en: 'Prices are unchanged.',
    id: 'Harga tidak berubah.',
    fr: 'Les prix ne changent pas.',
  },
  'plugin.restaurant.note.occupied': {
    en: 'The table keeps {names} (two bills).',
    id: 'Meja tetap berisi {names} (dua tagihan).',
    fr: 'La table garde {names} (deux additions).',
  },
  'plugin.restaurant.note.overCapacity': {
    en: '{covers} covers for {capacity} seats.',
    id: '{covers} tamu untuk {capacity} kursi.',
    fr: '{covers} couverts pour {capacity} places.',
  },
  'plugin.restaurant.note.mergeInto': {
    en: '{count} line(s) of {from} go into {to}.',
    id: '{count} macam dari {from} masuk ke {to}.',
    fr: { one: '{count} ligne de {from} passe dans {to}.', other: '{count} lignes de {from} passent dans {to}.' },
  },
  'plugin.restaurant.note.diningOption': {
    en: 'Order type: {from} → {to} (the target table’s).',
    id: 'Jenis pesanan: {from} → {to} (mengikuti meja tujuan).',
    fr: 'Type de commande : {from} → {to} (celui de la table cible).',
  },
  'plugin.restaurant.note.covers': {
    en: 'Covers added up: {covers}.',
    id: 'Jumlah tamu digabung: {covers}.',
    fr: 'Couverts additionnés : {covers}.',
  },
  'plugin.restaurant.note.customerKept': {
    en: 'The customer stays the same.',
    id: 'Pelanggan tetap sama.',
    fr: 'Le client reste le même.',
  },
  'plugin.restaurant.note.recalculated': {
    en: 'Recalculated on the merged bill (quantity promotions, rounding of charges): {delta}.',
    id: 'Dihitung ulang pada tagihan gabungan (promo jumlah, pembulatan biaya): {delta}.',
    fr: 'Recalculé sur l’addition fusionnée (promotions sur quantité, arrondi des frais) : {delta}.',
  },

  // Setting up zones and tables
  'plugin.restaurant.tables': { en: 'Tables', id: 'Meja', fr: 'Tables' },
  'plugin.restaurant.tablesSub': {
    en: 'Zones, tables and capacity',
    id: 'Zona, meja dan kapasitas',
    fr: 'Zones, tables et capacité',
  },
  'plugin.restaurant.addZone': { en: 'Add a zone', id: 'Tambah zona', fr: 'Ajouter une zone' },
  'plugin.restaurant.zoneEdit': { en: 'Edit zone', id: 'Ubah zona', fr: 'Modifier la zone' },
  'plugin.restaurant.zonePlaceholder': {
    en: 'Inside, Terrace, Beach…',
    id: 'Dalam, Teras, Pantai…',
    fr: 'Intérieur, Terrasse, Plage…',
  },
  'plugin.restaurant.order': { en: 'Order', id: 'Urutan', fr: 'Ordre' },
  'plugin.restaurant.inactive': { en: 'inactive', id: 'nonaktif', fr: 'inactive' },
  'plugin.restaurant.tableEdit': { en: 'Edit table', id: 'Ubah meja', fr: 'Modifier la table' },
  'plugin.restaurant.capacity': { en: '{capacity} seats', id: '{capacity} kursi', fr: '{capacity} places' },
  'plugin.restaurant.capacityLabel': { en: 'Capacity (seats)', id: 'Kapasitas (kursi)', fr: 'Capacité (places)' },
  'plugin.restaurant.noCapacity': { en: 'No capacity set', id: 'Kapasitas belum diisi', fr: 'Capacité non renseignée' },
  'plugin.restaurant.addTables': { en: 'Add tables', id: 'Tambah meja', fr: 'Ajouter des tables' },
  'plugin.restaurant.addTablesHelp': {
    en: 'One table or a range, e.g. Table 1–12',
    id: 'Satu meja atau beberapa, mis. Meja 1–12',
    fr: 'Une table ou une série, ex. Table 1–12',
  },
  'plugin.restaurant.addTablesTitle': {
    en: 'Add tables · {zone}',
    id: 'Tambah meja · {zone}',
    fr: 'Ajouter des tables · {zone}',
  },
  'plugin.restaurant.prefix': { en: 'Name prefix', id: 'Awalan nama', fr: 'Préfixe du nom' },
  'plugin.restaurant.prefixDefault': { en: 'Table', id: 'Meja', fr: 'Table' },
  'plugin.restaurant.nameRequired': {
    en: 'A name is required.',
    id: 'Nama wajib diisi.',
    fr: 'Un nom est obligatoire.',
  },
  'plugin.restaurant.tablesAdded': {
    en: '{count} table(s) added.',
    id: '{count} meja ditambahkan.',
    fr: { one: '{count} table ajoutée.', other: '{count} tables ajoutées.' },
  },

  // Its page in the menu
  'nav.floor': { en: 'Floor', id: 'Denah meja', fr: 'Salle' },
  'nav.short.floor': { en: 'Floor', id: 'Denah meja', fr: 'Salle' },

  // Its commands, while they wait for the network
  'syncStatus.type.restaurant.zone.save': { en: 'Floor plan', id: 'Denah meja', fr: 'Plan de salle' },
  'syncStatus.type.restaurant.table.save': { en: 'Floor plan', id: 'Denah meja', fr: 'Plan de salle' },
  'syncStatus.type.restaurant.table.move': { en: 'Table move', id: 'Pindah meja', fr: 'Changement de table' },
  'syncStatus.type.restaurant.table.merge': { en: 'Tickets merged', id: 'Pesanan digabung', fr: 'Tickets fusionnés' },
} satisfies TextRows
