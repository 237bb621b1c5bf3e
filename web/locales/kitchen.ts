import type { TextRows } from '../../shared/core/texts.ts'

/** What the kitchen reads, on its screen and on its slips. */
export const kitchen = {
  // Kitchen screen
  'kitchen.showHistory': {
    en: 'Show finished orders',
    id: 'Tampilkan pesanan selesai',
    fr: 'Afficher les commandes terminées',
  },
  'kitchen.hideHistory': { en: 'Hide history', id: 'Sembunyikan riwayat', fr: 'Masquer l’historique' },
  'kitchen.refresh': { en: 'Refresh', id: 'Muat ulang', fr: 'Actualiser' },
  'kitchen.allStations': { en: 'All stations', id: 'Semua stasiun', fr: 'Tous les postes' },
  'kitchen.toStart': { en: 'To start', id: 'Belum mulai', fr: 'À commencer' },
  'kitchen.toServe': { en: 'To serve', id: 'Siap disajikan', fr: 'À servir' },
  'kitchen.emptyTitle': { en: 'All caught up', id: 'Semua beres', fr: 'Tout est à jour' },
  'kitchen.emptyHint': {
    en: 'Tickets sent to the kitchen will appear here.',
    id: 'Pesanan yang dikirim ke dapur akan tampil di sini.',
    fr: 'Les tickets envoyés en cuisine apparaîtront ici.',
  },
  'kitchen.offline': {
    en: 'No connection since {time}: new orders don’t arrive here.',
    id: 'Tanpa koneksi sejak {time}: pesanan baru tidak masuk ke sini.',
    fr: 'Pas de connexion depuis {time} : les nouvelles commandes n’arrivent pas ici.',
  },
  'kitchen.lineCount': {
    en: { one: '{count} item', other: '{count} items' },
    id: '{count} item',
    fr: { one: '{count} article', other: '{count} articles' },
  },
  'kitchen.earlier': {
    en: { one: '{count} order from earlier days', other: '{count} orders from earlier days' },
    id: '{count} pesanan dari hari sebelumnya',
    fr: { one: '{count} commande des jours précédents', other: '{count} commandes des jours précédents' },
  },
  'kitchen.clearEarlier': {
    en: 'Mark all as served',
    id: 'Tandai semua sudah disajikan',
    fr: 'Tout marquer comme servi',
  },
  'kitchen.elapsed': { en: '{minutes} min', id: '{minutes} mnt', fr: '{minutes} min' },
  'kitchen.status.new': { en: 'New', id: 'Baru', fr: 'Nouveau' },
  'kitchen.status.preparing': { en: 'Preparing', id: 'Disiapkan', fr: 'En préparation' },
  'kitchen.status.ready': { en: 'Ready to serve', id: 'Siap disajikan', fr: 'Prêt à servir' },
  'kitchen.status.served': { en: 'Served', id: 'Disajikan', fr: 'Servi' },
  'kitchen.start': { en: 'Start', id: 'Mulai', fr: 'Commencer' },
  'kitchen.markServed': { en: 'Mark served', id: 'Tandai disajikan', fr: 'Marquer servi' },
  'kitchen.revision': {
    en: 'Change no. {revision} · quantities to add or cancel',
    id: 'Perubahan no. {revision} · jumlah untuk ditambah atau dibatalkan',
    fr: 'Modification n° {revision} · quantités à ajouter ou à annuler',
  },
  'kitchen.metadataOnly': {
    en: 'Ticket details updated.',
    id: 'Rincian pesanan diperbarui.',
    fr: 'Détails du ticket mis à jour.',
  },
  'notMade.text': {
    en: '{station} cancelled {dishes}',
    id: '{station} membatalkan {dishes}',
    fr: '{station} a annulé {dishes}',
  },
  'kitchen.seen': { en: 'Got it', id: 'Mengerti', fr: 'Vu' },
  'kitchen.cancelLine': { en: 'CANCEL', id: 'BATAL', fr: 'ANNULER' },

  // Banners and marks of a slip
  'kitchen.slip.message': { en: 'MESSAGE', id: 'PESAN', fr: 'MESSAGE' },
  'kitchen.slip.expo': { en: 'PASS · ALL STATIONS', id: 'CHECKER · SEMUA STASIUN', fr: 'PASSE · TOUS LES POSTES' },
  'kitchen.slip.cancelled': { en: 'CANCELLED', id: 'DIBATALKAN', fr: 'ANNULÉ' },
  'kitchen.slip.late': {
    en: 'Sent late: you may have been told already',
    id: 'Telat masuk: mungkin sudah dibuat',
    fr: 'Envoyé en retard : peut-être déjà annoncé de vive voix',
  },
  'kitchen.slip.partlyCancelled': { en: 'PARTLY CANCELLED', id: 'SEBAGIAN DIBATALKAN', fr: 'EN PARTIE ANNULÉ' },
  'kitchen.slip.reason': { en: 'Reason: {reason}', id: 'Alasan: {reason}', fr: 'Motif : {reason}' },
  'kitchen.slip.moved': { en: 'MOVED: {from} → {to}', id: 'PINDAH: {from} → {to}', fr: 'DÉPLACÉ : {from} → {to}' },
  'kitchen.slip.allergy': { en: 'ALLERGY', id: 'ALERGI', fr: 'ALLERGIE' },
  'kitchen.print.allergen': {
    en: 'Allergens: {allergens}',
    id: 'Alergen: {allergens}',
    fr: 'Allergènes : {allergens}',
  },
  'kitchen.print.revision': { en: 'CHANGE {revision}', id: 'PERUBAHAN {revision}', fr: 'MODIFICATION {revision}' },
  'kitchen.print.copy': { en: 'COPY {n}', id: 'SALINAN {n}', fr: 'COPIE {n}' },
  'kitchen.print.note': { en: 'NOTE', id: 'CATATAN', fr: 'NOTE' },
  'kitchen.print.ticketNote': { en: 'TICKET NOTE', id: 'CATATAN PESANAN', fr: 'NOTE DU TICKET' },

  // Allergens
  'allergen.gluten': { en: 'Gluten', id: 'Gluten', fr: 'Gluten' },
  'allergen.crustaceans': { en: 'Crustaceans', id: 'Krustasea (udang, kepiting)', fr: 'Crustacés' },
  'allergen.eggs': { en: 'Eggs', id: 'Telur', fr: 'Œufs' },
  'allergen.fish': { en: 'Fish', id: 'Ikan', fr: 'Poisson' },
  'allergen.peanuts': { en: 'Peanuts', id: 'Kacang tanah', fr: 'Arachides' },
  'allergen.soy': { en: 'Soy', id: 'Kedelai', fr: 'Soja' },
  'allergen.milk': { en: 'Milk', id: 'Susu', fr: 'Lait' },
  'allergen.nuts': { en: 'Tree nuts', id: 'Kacang pohon (mete, almon)', fr: 'Fruits à coque' },
  'allergen.celery': { en: 'Celery', id: 'Seledri', fr: 'Céleri' },
  'allergen.mustard': { en: 'Mustard', id: 'Mustar', fr: 'Moutarde' },
  'allergen.sesame': { en: 'Sesame', id: 'Wijen', fr: 'Sésame' },
  'allergen.sulphites': { en: 'Sulphites', id: 'Sulfit', fr: 'Sulfites' },
  'allergen.lupin': { en: 'Lupin', id: 'Lupin', fr: 'Lupin' },
  'allergen.molluscs': { en: 'Molluscs', id: 'Moluska (cumi, kerang)', fr: 'Mollusques' },

  // Diet and spice marks of an item
  'diet.vegetarian': { en: 'Vegetarian', id: 'Vegetarian', fr: 'Végétarien' },
  'diet.vegan': { en: 'Vegan', id: 'Vegan', fr: 'Végane' },
  'diet.no_pork': { en: 'No pork', id: 'Tanpa babi', fr: 'Sans porc' },
  'diet.spicy_1': { en: 'Mild', id: 'Agak pedas', fr: 'Peu épicé' },
  'diet.spicy_2': { en: 'Spicy', id: 'Pedas', fr: 'Épicé' },
  'diet.spicy_3': { en: 'Very spicy', id: 'Sangat pedas', fr: 'Très épicé' },
  'items.allergens.title': { en: 'Allergens', id: 'Alergen', fr: 'Allergènes' },
  'items.allergens.help': {
    en: 'Marked on the kitchen slip when a ticket notes this allergy.',
    id: 'Ditandai di bon dapur saat pesanan mencatat alergi ini.',
    fr: 'Signalé sur le bon de cuisine quand un ticket note cette allergie.',
  },
  'items.diet.title': { en: 'Diet and spice', id: 'Diet dan tingkat pedas', fr: 'Régime et piment' },
} satisfies TextRows
