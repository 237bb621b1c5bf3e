import { type TextRows, untranslated } from '../core/texts.ts'

/** Texts of the daily summary, the same in the shop server's mail and on every screen. */
export const digestTexts = {
  // The reasons every shop starts with
  'reasons.seed.void.entry_error': { en: 'Entry error', id: 'Salah input', fr: 'Erreur de saisie' },
  'reasons.seed.void.changed_mind': {
    en: 'Customer changed their mind',
    id: 'Pelanggan berubah pikiran',
    fr: 'Le client a changé d’avis',
  },
  'reasons.seed.void.unavailable': { en: 'No longer available', id: 'Sudah tidak tersedia', fr: 'Plus disponible' },
  'reasons.seed.void.long_wait': { en: 'Waited too long', id: 'Menunggu terlalu lama', fr: 'Attente trop longue' },
  'reasons.seed.comp.staff_meal': { en: 'Staff meal', id: 'Makan staf', fr: 'Repas du personnel' },
  'reasons.seed.comp.management': { en: 'Management', id: 'Manajemen', fr: 'Direction' },
  'reasons.seed.comp.marketing': { en: 'Marketing', id: 'Marketing', fr: 'Marketing' },
  'reasons.seed.comp.unhappy_customer': { en: 'Unhappy customer', id: 'Pelanggan tidak puas', fr: 'Client mécontent' },
  'reasons.seed.discount.regular': { en: 'Regular customer', id: 'Pelanggan tetap', fr: 'Client fidèle' },
  'reasons.seed.discount.staff': { en: 'Staff', id: 'Staf', fr: 'Personnel' },
  'reasons.seed.discount.damaged': { en: 'Damaged item', id: 'Barang rusak', fr: 'Article abîmé' },
  'reasons.seed.discount.manager_offer': { en: 'Manager’s offer', id: 'Penawaran manajer', fr: 'Geste du gérant' },
  'reasons.seed.refund.returned': { en: 'Item returned', id: 'Barang dikembalikan', fr: 'Article rapporté' },
  'reasons.seed.refund.defective': { en: 'Defective', id: 'Cacat', fr: 'Défectueux' },
  'reasons.seed.refund.wrong_order': { en: 'Wrong order', id: 'Salah pesanan', fr: 'Erreur de commande' },
  'reasons.seed.refund.unhappy_customer': {
    en: 'Unhappy customer',
    id: 'Pelanggan tidak puas',
    fr: 'Client mécontent',
  },
  'reasons.seed.cash_out.market': { en: 'Market purchase', id: 'Belanja pasar', fr: 'Achats au marché' },
  'reasons.seed.cash_out.ice': { en: 'Ice', id: 'Es batu', fr: 'Glaçons' },
  'reasons.seed.cash_out.gas': { en: 'Gas', id: 'Gas', fr: 'Gaz' },
  'reasons.seed.cash_out.transport': { en: 'Transport', id: 'Transportasi', fr: 'Transport' },
  'reasons.seed.cash_out.supplies': { en: 'Supplies', id: 'Perlengkapan', fr: 'Fournitures' },
  'reasons.seed.cash_out.tip_payout': { en: 'Tips paid out', id: 'Tip dibagikan', fr: 'Pourboires versés' },
  'reasons.seed.adjustment.breakage': { en: 'Breakage', id: 'Pecah', fr: 'Casse' },
  'reasons.seed.adjustment.expired': { en: 'Expired', id: 'Kedaluwarsa', fr: 'Périmé' },
  'reasons.seed.adjustment.count_fix': { en: 'Count correction', id: 'Koreksi hitungan', fr: 'Correction de comptage' },
  'reasons.seed.adjustment.staff_use': { en: 'Staff use', id: 'Pemakaian staf', fr: 'Usage du personnel' },

  // Daily summary: its text, sales first
  'digest.subject': {
    en: 'Summary {store} — {date}',
    id: 'Ringkasan {store} — {date}',
    fr: 'Résumé {store} — {date}',
  },
  'digest.title': {
    en: 'Daily summary — {store}',
    id: 'Ringkasan harian — {store}',
    fr: 'Résumé du jour — {store}',
  },
  'digest.consolidated': {
    en: 'All shops summary',
    id: 'Ringkasan semua toko',
    fr: 'Résumé de toutes les boutiques',
  },
  'digest.dayStarts': {
    en: 'Business day from {time} to {time} the next day',
    id: 'Hari usaha dari {time} sampai {time} hari berikutnya',
    fr: 'Journée de {time} à {time} le lendemain',
  },
  // Tills that were offline all evening may still send theirs.
  'digest.noSales': { en: 'No sales', id: 'Belum ada penjualan yang masuk', fr: 'Aucune vente reçue' },
  'digest.lastShiftClosed': {
    en: 'Last session: {name}, {opened} → {closed}',
    id: 'Shift terakhir: {name}, {opened} → {closed}',
    fr: 'Dernière session : {name}, {opened} → {closed}',
  },
  'digest.lastShiftOpen': {
    en: 'Last session: {name}, opened {opened}',
    id: 'Shift terakhir: {name}, dibuka {opened}',
    fr: 'Dernière session : {name}, ouverte {opened}',
  },
  'digest.noShift': {
    en: 'No session recorded.',
    id: 'Tidak ada shift tercatat.',
    fr: 'Aucune session enregistrée.',
  },
  'digest.net': { en: 'Net sales: {amount}', id: 'Penjualan bersih: {amount}', fr: 'Ventes nettes : {amount}' },
  'digest.receipts': {
    en: { one: '{count} receipt · average ticket {average}', other: '{count} receipts · average ticket {average}' },
    id: '{count} struk · rata-rata per struk {average}',
    fr: { one: '{count} reçu · panier moyen {average}', other: '{count} reçus · panier moyen {average}' },
  },
  'digest.refunds': {
    en: 'Refunds: {amount} ({count})',
    id: 'Refund: {amount} ({count})',
    fr: 'Remboursements : {amount} ({count})',
  },
  'digest.vsLastWeek': {
    en: 'vs {date}: {amount} ({delta})',
    id: 'vs {date}: {amount} ({delta})',
    fr: 'vs {date} : {amount} ({delta})',
  },
  'digest.vsAverage': {
    en: {
      one: 'vs average of the previous same weekday: {amount} ({delta})',
      other: 'vs average of the {count} previous same weekdays: {amount} ({delta})',
    },
    id: 'vs rata-rata {count} hari yang sama sebelumnya: {amount} ({delta})',
    fr: {
      one: 'vs moyenne du même jour précédent : {amount} ({delta})',
      other: 'vs moyenne des {count} mêmes jours précédents : {amount} ({delta})',
    },
  },
  'digest.tips': {
    en: 'Tips (outside sales): {amount}',
    id: 'Tip (di luar penjualan): {amount}',
    fr: 'Pourboires (hors ventes) : {amount}',
  },
  'digest.payments': { en: 'Payments', id: 'Pembayaran', fr: 'Paiements' },
  'digest.paymentRow': { en: '{name}: {amount}', id: '{name}: {amount}', fr: '{name} : {amount}' },
  // What a customer has with the shop stands in no list of methods
  'digest.byDeposit': { en: 'Deposit', id: 'Uang muka (DP)', fr: 'Acompte' },
  'digest.byPrepaid': { en: 'Prepaid balance', id: 'Saldo prabayar', fr: 'Solde prépayé' },
  'digest.discounts': {
    en: 'Discounts: {amount} ({count})',
    id: 'Diskon: {amount} ({count})',
    fr: 'Remises : {amount} ({count})',
  },
  'digest.orderTypes': {
    en: 'By order type: {list}',
    id: 'Per jenis pesanan: {list}',
    fr: 'Par type de commande : {list}',
  },
  'digest.noOrderType': { en: 'No type', id: 'Tanpa jenis', fr: 'Sans type' },
  'digest.more': {
    en: { one: 'and {count} more ({amount})', other: 'and {count} more ({amount})' },
    id: 'dan {count} lainnya ({amount})',
    fr: { one: 'et {count} autre ({amount})', other: 'et {count} autres ({amount})' },
  },
  'digest.moreCount': {
    en: { one: 'and {count} more', other: 'and {count} more' },
    id: 'dan {count} lainnya',
    fr: { one: 'et {count} autre', other: 'et {count} autres' },
  },
  'digest.allClear': { en: 'Nothing to check.', id: 'Tidak ada yang perlu diperiksa.', fr: 'Rien à vérifier.' },

  // Daily summary: sales, cash and tickets to check
  'digest.controls': { en: 'Voids and comps', id: 'Pembatalan dan komplimen', fr: 'Annulations et offerts' },
  'digest.controlRow': {
    en: '{type} · {reason}: {count} × {amount} — {name}',
    id: '{type} · {reason}: {count} kali, {amount} — {name}',
    fr: '{type} · {reason} : {count} fois, {amount} — {name}',
  },
  'digest.type.void': { en: 'Void', id: 'Pembatalan', fr: 'Annulation' },
  'digest.type.comp': { en: 'Comp', id: 'Komplimen', fr: 'Offert' },
  'digest.authorizedBy': {
    en: '{name} (authorised by {by})',
    id: '{name} (disetujui {by})',
    fr: '{name} (autorisé par {by})',
  },
  'digest.inShift': {
    en: '{name} · {keeper}’s shift',
    id: '{name} · shift {keeper}',
    fr: '{name} · session de {keeper}',
  },
  'digest.noReason': { en: 'no reason', id: 'tanpa alasan', fr: 'sans motif' },
  'digest.zs': { en: 'Cash differences (Z)', id: 'Selisih kas (Z)', fr: 'Écarts de caisse (Z)' },
  'digest.zRow': {
    en: '{name}, closed {time}: difference {amount}',
    id: '{name}, ditutup {time}: selisih {amount}',
    fr: '{name}, clôture {time} : écart {amount}',
  },
  'digest.zMethod': {
    en: '{method}: difference {amount}',
    id: '{method}: selisih {amount}',
    fr: '{method} : écart {amount}',
  },
  'digest.zReason': { en: 'reason: {reason}', id: 'alasan: {reason}', fr: 'motif : {reason}' },
  'digest.zNoReason': { en: 'no reason given', id: 'alasan tidak diisi', fr: 'aucun motif indiqué' },
  'digest.openShifts': { en: 'Sessions not closed', id: 'Shift belum ditutup', fr: 'Sessions non clôturées' },
  'digest.openShiftRow': {
    en: '{name}, open since {time}',
    id: '{name}, terbuka sejak {time}',
    fr: '{name}, ouverte depuis {time}',
  },
  'digest.cashOuts': {
    en: 'Cash outs to justify',
    id: 'Kas keluar perlu dijelaskan',
    fr: 'Sorties d’espèces à justifier',
  },
  'digest.cashOutRow': {
    en: '{amount} · {name} · {reason}: {missing}',
    id: '{amount} · {name} · {reason}: {missing}',
    fr: '{amount} · {name} · {reason} : {missing}',
  },
  'digest.missingNote': { en: 'no note', id: 'tanpa catatan', fr: 'sans note' },
  'digest.missingPhoto': { en: 'no photo', id: 'tanpa foto', fr: 'sans photo' },
  'digest.openTickets': { en: 'Tickets left open', id: 'Pesanan masih terbuka', fr: 'Tickets restés ouverts' },
  'digest.openTicketRow': {
    en: { one: '{name} · opened {time} · {count} line', other: '{name} · opened {time} · {count} lines' },
    id: '{name} · dibuka {time} · {count} macam',
    fr: { one: '{name} · ouvert {time} · {count} ligne', other: '{name} · ouvert {time} · {count} lignes' },
  },
  'digest.unnamedTicket': { en: 'Unnamed ticket', id: 'Pesanan tanpa nama', fr: 'Ticket sans nom' },

  // Daily summary: customers, orders and prepaid value
  'digest.accounts': { en: 'Ageing tabs', id: 'Kasbon lama', fr: 'Ardoises anciennes' },
  'digest.accountRow': {
    en: '{name}: {amount}, unpaid for {days} days',
    id: '{name}: {amount}, belum dibayar {days} hari',
    fr: '{name} : {amount}, impayé depuis {days} jours',
  },
  'digest.overdue': { en: 'Overdue receivables', id: 'Piutang lewat jatuh tempo', fr: 'Créances échues' },
  'digest.overdueRow': {
    en: '{name}: {amount} overdue',
    id: '{name}: {amount} lewat jatuh tempo',
    fr: '{name} : {amount} en retard',
  },
  'digest.departures': {
    en: 'Departures not settled',
    id: 'Tamu pulang belum lunas',
    fr: 'Départs non réglés',
  },
  'digest.departureRow': {
    en: '{name}: {amount} to settle',
    id: '{name}: {amount} harus dilunasi',
    fr: '{name} : {amount} à régler',
  },
  'digest.ordersToday': {
    en: 'Orders to pick up today',
    id: 'Pesanan diambil hari ini',
    fr: 'Commandes à retirer aujourd’hui',
  },
  'digest.ordersTomorrow': {
    en: 'Orders to pick up tomorrow',
    id: 'Pesanan diambil besok',
    fr: 'Commandes à retirer demain',
  },
  'digest.ordersOverdue': {
    en: 'Overdue orders not picked up',
    id: 'Pesanan terlambat belum diambil',
    fr: 'Commandes en retard non retirées',
  },
  'digest.orderRow': untranslated('{name} · {time} · {amount}'),
  'digest.depositsOld': {
    en: 'Deposits held for more than 30 days',
    id: 'Uang muka disimpan lebih dari 30 hari',
    fr: 'Acomptes détenus depuis plus de 30 jours',
  },
  'digest.depositOldRow': {
    en: '{name}: {amount} for {days} days',
    id: '{name}: {amount} selama {days} hari',
    fr: '{name} : {amount} depuis {days} jours',
  },
  'digest.prepaid': { en: 'Prepaid value', id: 'Nilai prabayar', fr: 'Valeur prépayée' },
  'digest.prepaidRow': {
    en: 'Sold {sold} (outside revenue) · used {used}',
    id: 'Terjual {sold} (di luar omzet) · terpakai {used}',
    fr: 'Vendue {sold} (hors CA) · utilisée {used}',
  },
  'digest.prepaidExpiring': {
    en: 'Expiring within 7 days',
    id: 'Kedaluwarsa dalam 7 hari',
    fr: 'Expire dans les 7 jours',
  },
  'digest.prepaidExpiringRow': {
    en: '{account}: {amount} on {date}',
    id: '{account}: {amount} pada {date}',
    fr: '{account} : {amount} le {date}',
  },
  'digest.prepaidUnits': { en: '{count} left', id: 'sisa {count}', fr: 'reste {count}' },

  // Daily summary: refusals, devices and approvals
  'digest.rejected': { en: 'Refused sales', id: 'Penjualan yang ditolak', fr: 'Ventes refusées' },
  'digest.rejectedRow': {
    en: '{name} · {amount}, of which {cash} cash · {outcome}',
    id: '{name} · {amount}, termasuk tunai {cash} · {outcome}',
    fr: '{name} · {amount}, dont {cash} en espèces · {outcome}',
  },
  'digest.refused.open': { en: 'not settled yet', id: 'belum diurus', fr: 'pas encore réglée' },
  'digest.refused.returned': { en: 'money given back', id: 'uang sudah dikembalikan', fr: 'argent rendu' },
  'digest.refused.repaid': { en: 'paid again', id: 'sudah dibayar lagi', fr: 'payée à nouveau' },
  'digest.refusedRefunds': {
    en: 'Refused refunds: this cash is missing in the drawer',
    id: 'Refund ditolak: tunai ini tidak ada lagi di laci',
    fr: 'Remboursements refusés : ces espèces manquent dans le tiroir',
  },
  'digest.refusedRefundsRow': {
    en: {
      one: '{count} refund · {amount}, of which {cash} cash',
      other: '{count} refunds · {amount}, of which {cash} cash',
    },
    id: '{count} refund · {amount}, termasuk tunai {cash}',
    fr: {
      one: '{count} remboursement · {amount}, dont {cash} en espèces',
      other: '{count} remboursements · {amount}, dont {cash} en espèces',
    },
  },
  'digest.incidents': {
    en: 'Open device incidents',
    id: 'Masalah perangkat belum selesai',
    fr: 'Incidents d’appareil ouverts',
  },
  'digest.incidentsRow': {
    en: '{print} print · {payment} payment, to resolve in the Console',
    id: '{print} cetak · {payment} pembayaran, selesaikan di dashboard',
    fr: '{print} impression · {payment} paiement, à résoudre dans le dashboard',
  },
  'digest.integrations': {
    en: 'Integrations to check',
    id: 'Integrasi perlu diperiksa',
    fr: 'Intégrations à vérifier',
  },
  'digest.webhookDisabledRow': {
    en: 'Webhook disabled (24 h of failures): {url}',
    id: 'Webhook dinonaktifkan (gagal selama 24 jam): {url}',
    fr: 'Webhook désactivé (24 h d’échecs) : {url}',
  },
  'digest.keyExpiredRow': {
    en: 'API key “{name}” expired on {date}',
    id: 'Kunci API “{name}” kedaluwarsa pada {date}',
    fr: 'Clé API « {name} » expirée le {date}',
  },
  'digest.fiscal': { en: 'Tax to close', id: 'Pajak perlu ditutup', fr: 'Taxes à clôturer' },
  'digest.fiscalRow': {
    en: 'Remember to close the month {month} (Console › Tax) before the return.',
    id: 'Jangan lupa tutup bulan {month} (Dashboard › Pajak) sebelum pelaporan.',
    fr: 'Pensez à clôturer le mois {month} (Dashboard › Taxes) avant la déclaration.',
  },
  'digest.approvals': { en: 'PIN approvals', id: 'Persetujuan', fr: 'Approbations' },
  'digest.approvalsRow': {
    en: { one: '{count} approval · {offline} offline', other: '{count} approvals · {offline} offline' },
    id: '{count} persetujuan · {offline} offline',
    fr: { one: '{count} approbation · {offline} hors ligne', other: '{count} approbations · {offline} hors ligne' },
  },
  'digest.approvalsSelfRow': {
    en: '{name} approved their own operation {count} times (owner)',
    id: '{name} menyetujui tindakannya sendiri {count} kali (pemilik)',
    fr: '{name} a approuvé sa propre opération {count} fois (propriétaire)',
  },
  'digest.corrections': {
    en: 'Payment methods corrected',
    id: 'Metode pembayaran dikoreksi',
    fr: 'Modes de paiement corrigés',
  },
  'digest.correctionRow': untranslated('#{number} {from} → {to} ({amount}) — {name} · {reason}'),

  // Daily summary: stock, then the week
  'digest.losses': {
    en: 'Losses (not put back in stock)',
    id: 'Kerugian (tidak kembali ke stok)',
    fr: 'Pertes (non remises en stock)',
  },
  'digest.lossesRow': {
    en: {
      one: '{count} return · cost {cost} (sold for {amount})',
      other: '{count} returns · cost {cost} (sold for {amount})',
    },
    id: '{count} retur · HPP {cost} (terjual seharga {amount})',
    fr: {
      one: '{count} retour · coût {cost} (vendu {amount})',
      other: '{count} retours · coût {cost} (vendus {amount})',
    },
  },
  'digest.stockouts': { en: 'Stockouts', id: 'Stok habis', fr: 'Ruptures' },
  'digest.stockoutPaused': {
    en: '{name} paused at {time}',
    id: '{name} ditandai habis pukul {time}',
    fr: '{name} en pause à {time}',
  },
  'digest.stockoutSoldOut': {
    en: '{name} sold out ({sold}/{initial} portions)',
    id: '{name} habis terjual ({sold}/{initial} porsi)',
    fr: '{name} épuisé ({sold}/{initial} portions)',
  },
  'digest.stockoutOversold': {
    en: '{name} oversold at {time}',
    id: '{name} terjual melebihi stok pukul {time}',
    fr: '{name} vendu au-delà du stock à {time}',
  },
  'digest.stockoutWhilePaused': {
    en: '{name} sold while paused at {time}',
    id: '{name} terjual saat ditandai habis pukul {time}',
    fr: '{name} vendu pendant la pause à {time}',
  },
  'digest.keyItemsUnsold': {
    en: 'Favorites not sold in 7 days',
    id: 'Favorit tidak terjual 7 hari',
    fr: 'Favoris sans vente depuis 7 jours',
  },
  'digest.replenish': { en: 'Replenishment', id: 'Restok', fr: 'Réassort' },
  'digest.replenishStockouts': {
    en: '{count} stockouts · estimated missed sales: {units} units, {amount}',
    id: '{count} kali stok habis · perkiraan penjualan hilang: {units} unit, {amount}',
    fr: '{count} ruptures · ventes manquées estimées : {units} unités, {amount}',
  },
  'digest.replenishLate': {
    en: '{count} late purchase orders',
    id: '{count} pesanan pembelian terlambat',
    fr: '{count} bons de commande en retard',
  },
  'digest.lowStock': { en: 'Low stock', id: 'Stok menipis', fr: 'Stock bas' },
  'digest.lowStockRow': { en: '{name}: {quantity}', id: '{name}: {quantity}', fr: '{name} : {quantity}' },
  'digest.week': {
    en: 'Last 7 days by employee ({from} – {to})',
    id: '7 hari terakhir per karyawan ({from} – {to})',
    fr: '7 derniers jours par employé ({from} – {to})',
  },
  'digest.weekRow': { en: '{name}: {details}', id: '{name}: {details}', fr: '{name} : {details}' },
  'digest.weekVoids': {
    en: { one: '{count} void ({amount})', other: '{count} voids ({amount})' },
    id: '{count} pembatalan ({amount})',
    fr: { one: '{count} annulation ({amount})', other: '{count} annulations ({amount})' },
  },
  'digest.weekComps': {
    en: { one: '{count} comp ({amount})', other: '{count} comps ({amount})' },
    id: '{count} komplimen ({amount})',
    fr: { one: '{count} offert ({amount})', other: '{count} offerts ({amount})' },
  },
  'digest.weekDifferences': {
    en: { one: '{count} cash difference ({amount})', other: '{count} cash differences ({amount})' },
    id: '{count} selisih kas ({amount})',
    fr: { one: '{count} écart de caisse ({amount})', other: '{count} écarts de caisse ({amount})' },
  },
  'reports.ownerKey': {
    en: 'Owner (access key)',
    id: 'Pemilik (kunci akses)',
    fr: 'Propriétaire (clé d’accès)',
  },
} satisfies TextRows
