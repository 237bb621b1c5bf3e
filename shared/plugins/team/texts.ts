import type { TextRows } from '../../core/texts.ts'

/** Texts of the team: commissions and the service-charge pool. */
export const texts = {
  'plugin.team.name': { en: 'Team', id: 'Tim', fr: 'Équipe' },
  'plugin.team.description': {
    en: 'Timeclock with PIN punches, breaks and weekly timesheets.',
    id: 'Absensi dengan PIN, istirahat, dan rekap jam kerja mingguan.',
    fr: 'Pointage par code PIN, pauses et feuilles de temps hebdomadaires.',
  },
  'plugin.team.off': {
    en: 'The Team plugin is turned off for this store: punches are paused. Earlier timesheets stay readable.',
    id: 'Plugin Tim nonaktif untuk toko ini: absensi dihentikan sementara. Absensi sebelumnya tetap bisa dibaca.',
    fr: 'Le plugin Équipe est désactivé pour cette boutique : les pointages sont suspendus. Les feuilles de temps passées restent lisibles.',
  },
  'plugin.team.setting.laborCosts': {
    en: 'Average hourly labor cost (0 = off)',
    id: 'Biaya tenaga kerja per jam (0 = nonaktif)',
    fr: 'Coût horaire moyen du travail (0 = désactivé)',
  },
  'plugin.team.setting.shiftAttendance': {
    en: 'Show who was clocked in on the shift detail',
    id: 'Tampilkan siapa yang hadir di rincian shift',
    fr: 'Afficher les présents dans le détail de la session',
  },

  // Commission rules
  'plugin.team.commission.title': { en: 'Commissions', id: 'Komisi', fr: 'Commissions' },
  'plugin.team.commission.sub': {
    en: { one: '{count} active rule', other: '{count} active rules' },
    id: '{count} aturan aktif',
    fr: { one: '{count} règle active', other: '{count} règles actives' },
  },
  'plugin.team.commission.rules': { en: 'Rules', id: 'Aturan', fr: 'Règles' },
  'plugin.team.commission.newRule': { en: 'New rule', id: 'Aturan baru', fr: 'Nouvelle règle' },
  'plugin.team.commission.rulesHelp': {
    en: 'A saved rule applies from its start day: earlier sales keep the rule they were sold under.',
    id: 'Aturan yang disimpan berlaku mulai tanggalnya: penjualan sebelumnya tetap memakai aturan saat itu.',
    fr: 'Une règle enregistrée s’applique dès son jour de début : les ventes passées gardent la règle de leur jour.',
  },
  'plugin.team.commission.perUnit': { en: '{amount} per unit', id: '{amount} per unit', fr: '{amount} par unité' },
  'plugin.team.commission.basis.net': { en: 'Net before tax', id: 'Bersih sebelum pajak', fr: 'Net hors taxes' },
  'plugin.team.commission.basis.margin': { en: 'Margin', id: 'Margin', fr: 'Marge' },
  'plugin.team.commission.scope.all': { en: 'Everything', id: 'Semua', fr: 'Tout' },
  'plugin.team.commission.scope.items': {
    en: '{count} items',
    id: '{count} produk',
    fr: { one: '{count} article', other: '{count} articles' },
  },
  'plugin.team.commission.scope.categories': {
    en: '{count} categories',
    id: '{count} kategori',
    fr: { one: '{count} catégorie', other: '{count} catégories' },
  },
  'plugin.team.commission.since': { en: 'from {day}', id: 'mulai {day}', fr: 'dès le {day}' },
  'plugin.team.commission.effectiveFrom': { en: 'Applies from', id: 'Berlaku mulai', fr: 'S’applique dès le' },
  'plugin.team.commission.effectiveHelp': {
    en: 'Never before the current version: past sales keep their rule.',
    id: 'Tidak pernah sebelum versi saat ini: penjualan lama tetap memakai aturannya.',
    fr: 'Jamais avant la version actuelle : les ventes passées gardent leur règle.',
  },
  'plugin.team.commission.type': { en: 'Type', id: 'Jenis', fr: 'Type' },
  'plugin.team.commission.type.percent': { en: 'Percentage', id: 'Persentase', fr: 'Pourcentage' },
  'plugin.team.commission.type.fixed': {
    en: 'Fixed amount per unit',
    id: 'Nominal tetap per unit',
    fr: 'Montant fixe par unité',
  },
  'plugin.team.commission.value': { en: 'Rate or amount', id: 'Tarif atau nominal', fr: 'Taux ou montant' },
  'plugin.team.commission.valueHelp': {
    en: 'Percentage (0–100) or rupiah per unit sold.',
    id: 'Persentase (0–100) atau rupiah per unit terjual.',
    fr: 'Pourcentage (0–100) ou roupies par unité vendue.',
  },
  'plugin.team.commission.basisLabel': { en: 'Base', id: 'Dasar', fr: 'Base' },
  'plugin.team.commission.target': { en: 'Applies to', id: 'Berlaku untuk', fr: 'S’applique à' },
  'plugin.team.commission.targetHelp': {
    en: 'The most specific rule wins: item, then category, then everything; a named staff member before everyone.',
    id: 'Aturan paling spesifik berlaku: produk, lalu kategori, lalu semua; karyawan tertentu sebelum semua orang.',
    fr: 'La règle la plus précise l’emporte : article, puis catégorie, puis tout ; un membre nommé avant tout le monde.',
  },
  'plugin.team.commission.category': { en: 'Category', id: 'Kategori', fr: 'Catégorie' },
  'plugin.team.commission.item': { en: 'Item', id: 'Produk', fr: 'Article' },
  'plugin.team.commission.anyItem': { en: 'Any item', id: 'Produk apa saja', fr: 'N’importe quel article' },
  'plugin.team.commission.staff': { en: 'Staff member', id: 'Karyawan', fr: 'Membre de l’équipe' },
  'plugin.team.commission.everyone': { en: 'Everyone', id: 'Semua orang', fr: 'Tout le monde' },
  'plugin.team.commission.tier': { en: 'Tier (optional)', id: 'Tingkat (opsional)', fr: 'Palier (facultatif)' },
  'plugin.team.commission.tierFrom': {
    en: 'From a period base of',
    id: 'Mulai dari dasar periode',
    fr: 'À partir d’une base de période de',
  },
  'plugin.team.commission.tierValue': { en: 'Rate above it (%)', id: 'Tarif di atasnya (%)', fr: 'Taux au-delà (%)' },
  'plugin.team.commission.tierMode': { en: 'Tier mode', id: 'Cara tingkat', fr: 'Mode de palier' },
  'plugin.team.commission.tierMode.progressive': {
    en: 'Progressive (each slice at its rate)',
    id: 'Progresif (tiap bagian dengan tarifnya)',
    fr: 'Progressif (chaque tranche à son taux)',
  },
  'plugin.team.commission.tierMode.retroactive': {
    en: 'Retroactive (the reached rate on everything)',
    id: 'Retroaktif (tarif yang dicapai untuk semuanya)',
    fr: 'Rétroactif (le taux atteint sur le tout)',
  },
  'plugin.team.commission.tierHelp': {
    en: 'Base summed per staff member over the statement period.',
    id: 'Dasar dijumlahkan per karyawan selama periode rekap.',
    fr: 'Base additionnée par membre sur la période du relevé.',
  },
  'plugin.team.commission.nameRequired': { en: 'Name the rule.', id: 'Beri nama aturan ini.', fr: 'Nommez la règle.' },
  'plugin.team.commission.saved': { en: 'Saved', id: 'Disimpan', fr: 'Enregistré' },

  // Commission statements
  'plugin.team.commission.period': { en: 'Statement', id: 'Rekap komisi', fr: 'Relevé' },
  'plugin.team.commission.from': { en: 'From', id: 'Dari', fr: 'Du' },
  'plugin.team.commission.to': { en: 'To', id: 'Sampai', fr: 'Au' },
  'plugin.team.commission.preview': { en: 'Preview', id: 'Pratinjau', fr: 'Aperçu' },
  'plugin.team.commission.serverHelp': {
    en: "Computed on the server's full history.",
    id: 'Dihitung dari riwayat lengkap server.',
    fr: 'Calculé sur l’historique complet du serveur.',
  },
  'plugin.team.commission.localHelp': {
    en: 'Computed on this device (offline or demo): validate online.',
    id: 'Dihitung di perangkat ini (offline atau demo): sahkan saat online.',
    fr: 'Calculé sur cet appareil (hors ligne ou démo) : validez en ligne.',
  },
  'plugin.team.commission.badPeriod': {
    en: 'Choose a start day before the end day, at most 93 days.',
    id: 'Pilih tanggal mulai sebelum tanggal akhir, maks. 93 hari.',
    fr: 'Choisissez un début avant la fin, 93 jours au plus.',
  },
  'plugin.team.commission.unavailable': {
    en: 'Preview unavailable: try again online.',
    id: 'Pratinjau tidak tersedia: coba lagi saat online.',
    fr: 'Aperçu indisponible : réessayez en ligne.',
  },
  'plugin.team.commission.rowSub': {
    en: 'Sold {base} · returns {returns} · {rules}',
    id: 'Terjual {base} · retur {returns} · {rules}',
    fr: 'Vendu {base} · retours {returns} · {rules}',
  },
  'plugin.team.commission.none': {
    en: 'No commission in this period',
    id: 'Tidak ada komisi di periode ini',
    fr: 'Aucune commission sur cette période',
  },
  'plugin.team.commission.total': { en: 'Total', id: 'Total', fr: 'Total' },
  'plugin.team.commission.adjustment': {
    en: 'Adjustment (optional)',
    id: 'Penyesuaian (opsional)',
    fr: 'Ajustement (facultatif)',
  },
  'plugin.team.commission.adjStaff': { en: 'Staff member', id: 'Karyawan', fr: 'Membre de l’équipe' },
  'plugin.team.commission.adjAmount': { en: 'Amount (+ or –)', id: 'Nominal (+ atau –)', fr: 'Montant (+ ou –)' },
  'plugin.team.commission.adjHelp': {
    en: 'Whole rupiah; a negative amount is withheld.',
    id: 'Rupiah bulat; nominal negatif dipotong.',
    fr: 'En roupies entières ; un montant négatif est retenu.',
  },
  'plugin.team.commission.adjReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'plugin.team.commission.adjMissing': {
    en: 'An adjustment needs an amount and a reason.',
    id: 'Penyesuaian memerlukan nominal dan alasan.',
    fr: 'Un ajustement demande un montant et un motif.',
  },
  'plugin.team.commission.validate': { en: 'Validate the statement', id: 'Sahkan rekap', fr: 'Valider le relevé' },
  'plugin.team.commission.dayOpen': {
    en: 'The last day isn’t over. What is sold on it after you validate earns nobody a commission.',
    id: 'Hari terakhir belum selesai. Penjualan hari itu setelah rekap disahkan tidak mendapat komisi.',
    fr: 'Le dernier jour n’est pas fini. Ce qui s’y vend après la validation ne rapporte aucune commission.',
  },
  'plugin.team.commission.validated': {
    en: 'Statement validated: it will never be recalculated',
    id: 'Rekap disahkan: tidak akan dihitung ulang',
    fr: 'Relevé validé : il ne sera jamais recalculé',
  },
  'plugin.team.commission.statements': { en: 'Statements', id: 'Rekap tersimpan', fr: 'Relevés' },
  'plugin.team.commission.noStatement': {
    en: 'No statement yet.',
    id: 'Belum ada rekap.',
    fr: 'Aucun relevé pour l’instant.',
  },
  'plugin.team.commission.status.validated': { en: 'Validated', id: 'Disahkan', fr: 'Validé' },
  'plugin.team.commission.status.paid': { en: 'Paid', id: 'Dibayar', fr: 'Payé' },
  'plugin.team.commission.status.voided': { en: 'Voided', id: 'Dibatalkan', fr: 'Annulé' },
  'plugin.team.commission.pay': { en: 'Mark as paid', id: 'Tandai dibayar', fr: 'Marquer payé' },
  'plugin.team.commission.reference': {
    en: 'Payment reference',
    id: 'Referensi pembayaran',
    fr: 'Référence du paiement',
  },
  'plugin.team.commission.payHelp': {
    en: 'Paid outside the POS (payroll, transfer).',
    id: 'Dibayar di luar POS (gaji, transfer).',
    fr: 'Payé hors de la caisse (paie, virement).',
  },
  'plugin.team.commission.void': { en: 'Void', id: 'Batalkan rekap', fr: 'Annuler le relevé' },
  'plugin.team.commission.voidReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'plugin.team.commission.reasonRequired': {
    en: 'A reason is required.',
    id: 'Alasan wajib diisi.',
    fr: 'Un motif est obligatoire.',
  },

  // Service-charge pool: what is shared and how
  'plugin.team.pool.title': { en: 'Service charge pool', id: 'Uang servis', fr: 'Cagnotte du service' },
  'plugin.team.pool.subtitle': {
    en: 'Shares the service charge of a period between the staff who worked it.',
    id: 'Membagi biaya layanan suatu periode kepada karyawan yang bekerja.',
    fr: 'Répartit le service d’une période entre les membres présents.',
  },
  'plugin.team.pool.period': { en: 'Period', id: 'Periode', fr: 'Période' },
  'plugin.team.pool.from': { en: 'From', id: 'Dari', fr: 'Du' },
  'plugin.team.pool.to': { en: 'To', id: 'Sampai', fr: 'Au' },
  'plugin.team.pool.badPeriod': {
    en: 'Choose a valid period (31 days at most).',
    id: 'Pilih periode yang valid (maks. 31 hari).',
    fr: 'Choisissez une période valide (31 jours au plus).',
  },
  'plugin.team.pool.preset': { en: 'Preset', id: 'Templat', fr: 'Modèle' },
  'plugin.team.pool.preset.restaurant': { en: 'Restaurant', id: 'Restoran', fr: 'Restaurant' },
  'plugin.team.pool.preset.hotel': { en: 'Hotel', id: 'Hotel', fr: 'Hôtel' },
  'plugin.team.pool.pendingHelp': {
    en: 'Hotel (Permenaker 7/2016: 3 % breakage, 2 % training, 50 % equal) stays off until its clauses are confirmed.',
    id: 'Hotel (Permenaker 7/2016: 3 % kerusakan, 2 % pelatihan, 50 % sama rata) tetap nonaktif sampai pasalnya dipastikan.',
    fr: 'Hôtel (Permenaker 7/2016 : 3 % casse, 2 % formation, 50 % à parts égales) reste désactivé tant que ses clauses ne sont pas confirmées.',
  },
  'plugin.team.pool.basis': { en: 'Share by', id: 'Dibagi menurut', fr: 'Répartir selon' },
  'plugin.team.pool.basis.hours': { en: 'Hours worked', id: 'Jam kerja', fr: 'Heures travaillées' },
  'plugin.team.pool.basis.days': { en: 'Days worked', id: 'Hari kerja', fr: 'Jours travaillés' },
  'plugin.team.pool.retention': { en: 'Retention (%)', id: 'Potongan (%)', fr: 'Retenue (%)' },
  'plugin.team.pool.retentionHelp': {
    en: 'Kept by the shop before the split: 0 to 10 %.',
    id: 'Disimpan toko sebelum dibagi: 0 sampai 10 %.',
    fr: 'Gardée par la boutique avant le partage : 0 à 10 %.',
  },
  'plugin.team.pool.rounding': {
    en: 'Round each share down to',
    id: 'Bulatkan tiap bagian ke bawah ke kelipatan',
    fr: 'Arrondir chaque part vers le bas à',
  },
  'plugin.team.pool.includeUnsettled': {
    en: 'Count unpaid accounts',
    id: 'Hitung akun yang belum lunas',
    fr: 'Compter les comptes impayés',
  },
  'plugin.team.pool.includeUnsettledHelp': {
    en: 'Otherwise their service joins a later pool, once they are paid.',
    id: 'Jika tidak, biaya layanannya masuk ke pembagian berikutnya setelah lunas.',
    fr: 'Sinon, leur service rejoint une cagnotte suivante, une fois payés.',
  },
  'plugin.team.pool.preview': { en: 'Preview', id: 'Pratinjau', fr: 'Aperçu' },
  'plugin.team.pool.unavailable': {
    en: 'Preview unavailable: try again online.',
    id: 'Pratinjau tidak tersedia: coba lagi saat online.',
    fr: 'Aperçu indisponible : réessayez en ligne.',
  },
  'plugin.team.pool.stale': {
    en: 'The preview is out of date: preview again.',
    id: 'Pratinjau sudah kedaluwarsa: buat pratinjau lagi.',
    fr: 'L’aperçu n’est plus à jour : refaites l’aperçu.',
  },

  // The preview's figures
  'plugin.team.pool.collected': {
    en: 'Service charge collected',
    id: 'Biaya layanan terkumpul',
    fr: 'Service collecté',
  },
  'plugin.team.pool.refunds': { en: 'Refunds', id: 'Refund', fr: 'Remboursements' },
  'plugin.team.pool.unsettled': {
    en: 'On unpaid accounts',
    id: 'Di akun yang belum lunas',
    fr: 'Sur des comptes impayés',
  },
  'plugin.team.pool.tips': { en: 'Tips', id: 'Tip', fr: 'Pourboires' },
  'plugin.team.pool.late': {
    en: 'Collected after sharing ({from} → {to})',
    id: 'Biaya layanan susulan ({from} → {to})',
    fr: 'Service encaissé après le partage ({from} → {to})',
  },
  'plugin.team.pool.carriedIn': {
    en: 'Carried over from the previous pool',
    id: 'Sisa dari pembagian sebelumnya',
    fr: 'Report de la cagnotte précédente',
  },
  'plugin.team.pool.retention.retention': { en: 'Retention', id: 'Potongan', fr: 'Retenue' },
  'plugin.team.pool.retention.breakage': { en: 'Breakage', id: 'Kerusakan', fr: 'Casse' },
  'plugin.team.pool.retention.training': { en: 'Training', id: 'Pelatihan', fr: 'Formation' },
  'plugin.team.pool.distributable': { en: 'To share', id: 'Untuk dibagi', fr: 'À partager' },
  'plugin.team.pool.carriedOut': {
    en: 'Carried over to the next pool',
    id: 'Sisa untuk pembagian berikutnya',
    fr: 'Report sur la cagnotte suivante',
  },
  'plugin.team.pool.empty': {
    en: 'Nothing to share in this period.',
    id: 'Tidak ada yang dibagi di periode ini.',
    fr: 'Rien à partager sur cette période.',
  },

  // The staff who share it
  'plugin.team.pool.participants': { en: 'Staff', id: 'Karyawan', fr: 'Équipe' },
  'plugin.team.pool.rowSub': {
    en: '{hours} · days: {days} · points: {points}',
    id: '{hours} · {days} hari · {points} poin',
    fr: '{hours} · jours : {days} · points : {points}',
  },
  'plugin.team.pool.manual': { en: 'typed by hand', id: 'diisi manual', fr: 'saisi à la main' },
  'plugin.team.pool.open': { en: 'still clocked in', id: 'belum absen pulang', fr: 'sortie non pointée' },
  'plugin.team.pool.clockInFirst': {
    en: 'Nobody’s hours count yet. Who worked has to clock in first: {names}.',
    id: 'Belum ada jam kerja yang dihitung. Yang bekerja harus absen masuk dulu: {names}.',
    fr: 'Aucune heure ne compte encore. Qui a travaillé doit d’abord pointer : {names}.',
  },
  'plugin.team.pool.clockOutFirst': {
    en: 'Still clocked in: {names}. Once they clock out, their hours share this money.',
    id: 'Belum absen pulang: {names}. Setelah absen pulang, jam kerjanya mendapat bagian.',
    fr: 'Sortie non pointée : {names}. Une fois pointée, leurs heures donnent leur part.',
  },
  'plugin.team.pool.none': {
    en: 'Nobody clocked in during this period.',
    id: 'Belum ada absensi di periode ini.',
    fr: 'Personne n’a pointé sur cette période.',
  },
  'plugin.team.pool.edit': { en: 'Adjust', id: 'Sesuaikan', fr: 'Ajuster' },
  'plugin.team.pool.points': {
    en: 'Points (0 = no share)',
    id: 'Poin (0 = tanpa bagian)',
    fr: 'Points (0 = aucune part)',
  },
  'plugin.team.pool.days': { en: 'Days', id: 'Hari', fr: 'Jours' },
  'plugin.team.pool.hours': { en: 'Hours', id: 'Jam', fr: 'Heures' },
  'plugin.team.pool.apply': { en: 'Apply', id: 'Terapkan', fr: 'Appliquer' },

  // Validated pools
  'plugin.team.pool.validate': { en: 'Validate the pool', id: 'Sahkan pembagian', fr: 'Valider la cagnotte' },
  'plugin.team.pool.dayOpen': {
    en: 'The last day isn’t over. Whoever still works on it gets no share for that time.',
    id: 'Hari terakhir belum selesai. Jam kerja setelah ini tidak mendapat bagian.',
    fr: 'Le dernier jour n’est pas fini. Le temps qui y sera encore travaillé ne donne aucune part.',
  },
  'plugin.team.pool.openFirst': {
    en: '{names}: still clocked in, so that time gives no share. A validated pool is never recalculated.',
    id: '{names}: belum absen pulang, jadi waktu itu tidak mendapat bagian. Pembagian yang sudah disahkan tidak dihitung ulang.',
    fr: '{names} : sortie non pointée, ce temps ne donne donc aucune part. Une cagnotte validée n’est jamais recalculée.',
  },
  'plugin.team.pool.validated': {
    en: 'Pool validated: it will never be recalculated',
    id: 'Pembagian disahkan: tidak akan dihitung ulang',
    fr: 'Cagnotte validée : elle ne sera jamais recalculée',
  },
  'plugin.team.pool.validatedOn': {
    en: 'Validated on {date} by {name}',
    id: 'Disahkan {date} oleh {name}',
    fr: 'Validée le {date} par {name}',
  },
  'plugin.team.pool.history': { en: 'Validated pools', id: 'Pembagian yang disahkan', fr: 'Cagnottes validées' },
  'plugin.team.pool.noHistory': {
    en: 'No validated pool yet.',
    id: 'Belum ada pembagian yang disahkan.',
    fr: 'Aucune cagnotte validée pour l’instant.',
  },
  'plugin.team.pool.status.preview': { en: 'Preview', id: 'Pratinjau', fr: 'Aperçu' },
  'plugin.team.pool.status.validated': { en: 'Validated', id: 'Disahkan', fr: 'Validée' },
  'plugin.team.pool.status.voided': { en: 'Voided', id: 'Dibatalkan', fr: 'Annulée' },
  'plugin.team.pool.void': { en: 'Void', id: 'Batalkan pembagian', fr: 'Annuler la cagnotte' },
  'plugin.team.pool.voidReason': { en: 'Reason', id: 'Alasan', fr: 'Motif' },
  'plugin.team.pool.voided': {
    en: 'Pool voided: its period is free again',
    id: 'Pembagian dibatalkan: periodenya bebas lagi',
    fr: 'Cagnotte annulée : sa période est de nouveau libre',
  },
  'plugin.team.pool.reasonRequired': {
    en: 'A reason is required.',
    id: 'Alasan wajib diisi.',
    fr: 'Un motif est obligatoire.',
  },
  'plugin.team.pool.csv': {
    en: 'Download the split (CSV)',
    id: 'Unduh pembagian (CSV)',
    fr: 'Télécharger la répartition (CSV)',
  },
  'plugin.team.pool.payroll': {
    en: 'Download payroll.csv (tips + pool)',
    id: 'Unduh payroll.csv (tip + uang servis)',
    fr: 'Télécharger payroll.csv (pourboires + cagnotte)',
  },
  'plugin.team.pool.noticeA4': {
    en: 'Print the notice (A4)',
    id: 'Cetak pengumuman (A4)',
    fr: 'Imprimer l’affiche (A4)',
  },
  'plugin.team.pool.notice80': {
    en: 'Print the notice (80 mm)',
    id: 'Cetak pengumuman (80 mm)',
    fr: 'Imprimer l’affiche (80 mm)',
  },
  'plugin.team.pool.whatsapp': { en: 'Share on WhatsApp', id: 'Bagikan di WhatsApp', fr: 'Partager sur WhatsApp' },
  'plugin.team.pool.announce': { en: 'Announce the split', id: 'Umumkan pembagian', fr: 'Annoncer la répartition' },
  'plugin.team.pool.announceIntro': {
    en: 'Service charge split of {store}, {from} to {to}.',
    id: 'Pembagian uang servis {store}, {from} sampai {to}.',
    fr: 'Répartition du service de {store}, du {from} au {to}.',
  },

  // Its page in the menu
  'nav.service-pool': { en: 'Service charge pool', id: 'Uang servis', fr: 'Cagnotte du service' },
  'nav.short.service-pool': { en: 'Service pool', id: 'Uang servis', fr: 'Cagnotte' },

  // Its commands, where they wait for the network or were refused
  'syncStatus.type.staff.clock.in': { en: 'Clock-in', id: 'Absen masuk', fr: 'Arrivée' },
  'syncStatus.type.staff.clock.breakStart': { en: 'Break start', id: 'Mulai istirahat', fr: 'Début de pause' },
  'syncStatus.type.staff.clock.breakEnd': { en: 'Break end', id: 'Selesai istirahat', fr: 'Fin de pause' },
  'syncStatus.type.staff.clock.out': { en: 'Clock-out', id: 'Absen pulang', fr: 'Sortie' },
  'syncStatus.type.staff.clock.correct': {
    en: 'Timesheet correction',
    id: 'Koreksi absensi',
    fr: 'Correction de pointage',
  },
  'syncStatus.type.staff.clock.config': {
    en: 'Timesheet settings',
    id: 'Pengaturan absensi',
    fr: 'Réglages des pointages',
  },
  'syncStatus.type.staff.clock.*': { en: 'Punch', id: 'Absensi', fr: 'Pointage' },
  'syncStatus.type.team.commission.rule': { en: 'Commission rule', id: 'Aturan komisi', fr: 'Règle de commission' },
  'syncStatus.type.team.commission.validate': {
    en: 'Commission statement',
    id: 'Rekap komisi',
    fr: 'Relevé de commissions',
  },
  'syncStatus.type.team.commission.void': {
    en: 'Commission statement voided',
    id: 'Pembatalan rekap komisi',
    fr: 'Annulation de relevé',
  },
  'syncStatus.type.team.commission.pay': {
    en: 'Commissions paid',
    id: 'Pembayaran komisi',
    fr: 'Paiement de commissions',
  },
  'syncStatus.type.team.pool.validate': {
    en: 'Service charge pool',
    id: 'Pembagian uang servis',
    fr: 'Cagnotte du service',
  },
  'syncStatus.type.team.pool.void': {
    en: 'Service charge pool voided',
    id: 'Pembatalan uang servis',
    fr: 'Annulation de cagnotte',
  },
} satisfies TextRows
