import type { TextRows } from '../core/texts.ts'

/** Refusals of plugins. */
export const plugins = {
  'error.TAX_ORDER_EXEMPTION_FORBIDDEN': {
    en: 'A regional tax (PBJT) is never exempted by an order type: every line keeps the tax of its class.',
    id: 'Pajak daerah (PBJT) tidak pernah dibebaskan oleh jenis pesanan: setiap baris tetap kena pajak kelasnya.',
    fr: 'Une taxe régionale (PBJT) n’est jamais exonérée par un type de commande : chaque ligne garde la taxe de sa classe.',
  },
  'error.PSP_TYPE_MISMATCH': {
    en: 'A payment provider settles QRIS methods only.',
    id: 'Penyedia pembayaran hanya untuk metode QRIS.',
    fr: 'Un prestataire de paiement ne règle que les modes QRIS.',
  },
  'error.PSP_ACCOUNT_REQUIRED': {
    en: 'Choose the connected provider account of this method.',
    id: 'Pilih akun penyedia yang terhubung untuk metode ini.',
    fr: 'Choisis le compte prestataire connecté de ce mode.',
  },
  'error.PSP_AMOUNT_LIMIT': {
    en: 'One QRIS payment is at most Rp 10,000,000: use another method.',
    id: 'Satu pembayaran QRIS maksimal Rp 10.000.000: gunakan metode lain.',
    fr: 'Un paiement QRIS ne dépasse pas Rp 10 000 000 : utilise un autre mode.',
  },
  'error.COVERS_INVALID': {
    en: 'Covers must be 0 to 99.',
    id: 'Jumlah tamu harus 0 sampai 99.',
    fr: 'Le nombre de couverts doit être de 0 à 99.',
  },
  'error.TABLE_UNKNOWN': {
    en: 'Unknown or inactive table.',
    id: 'Meja tidak dikenal atau nonaktif.',
    fr: 'Table inconnue ou inactive.',
  },
  'error.TABLE_STORE_MISMATCH': {
    en: 'This table belongs to another store.',
    id: 'Meja ini milik toko lain.',
    fr: 'Cette table appartient à une autre boutique.',
  },
  'error.TABLE_SAME': {
    en: 'The ticket is already at this table.',
    id: 'Pesanan ini sudah di meja itu.',
    fr: 'Le ticket est déjà à cette table.',
  },
  'error.TABLE_OCCUPIED': {
    en: 'This table still has an open ticket.',
    id: 'Meja ini masih punya pesanan terbuka.',
    fr: 'Cette table a encore un ticket ouvert.',
  },
  'error.TABLE_NAME_TAKEN': {
    en: 'Another table of this store has this name.',
    id: 'Meja lain di toko ini sudah memakai nama itu.',
    fr: 'Une autre table de cette boutique porte ce nom.',
  },
  'error.ZONE_UNKNOWN': {
    en: 'Unknown zone in this store.',
    id: 'Zona tidak dikenal di toko ini.',
    fr: 'Zone inconnue dans cette boutique.',
  },
  'error.ZONE_STORE_LOCKED': {
    en: 'A zone stays in its store.',
    id: 'Zona tetap di tokonya.',
    fr: 'Une zone reste dans sa boutique.',
  },
  'error.KITCHEN_NOTHING_TO_SEND': {
    en: 'No line of this ticket goes to a station (served directly).',
    id: 'Tidak ada baris pesanan ini yang ke stasiun (disajikan langsung).',
    fr: 'Aucune ligne de ce ticket ne va à un poste (servi directement).',
  },
  'error.KITCHEN_ALREADY_SENT': {
    en: 'This sale was already sent to the stations.',
    id: 'Penjualan ini sudah dikirim ke stasiun.',
    fr: 'Cette vente a déjà été envoyée aux postes.',
  },
  'error.KITCHEN_RELEASE_INVALID': {
    en: 'Only a held line of this ticket can be released.',
    id: 'Hanya baris pesanan yang ditahan yang dapat dilepas.',
    fr: 'Seule une ligne retenue de ce ticket peut être lancée.',
  },
  'error.PRODUCTION_MESSAGE_EMPTY': {
    en: 'Write the message for the stations.',
    id: 'Tulis pesan untuk stasiun.',
    fr: 'Écrivez le message pour les postes.',
  },
  'error.STATION_UNKNOWN': {
    en: 'Unknown preparation station.',
    id: 'Stasiun persiapan tidak dikenal.',
    fr: 'Poste de préparation inconnu.',
  },
  'error.STATION_INACTIVE': {
    en: 'This station is switched off.',
    id: 'Stasiun ini nonaktif.',
    fr: 'Ce poste est désactivé.',
  },
  'error.STATION_IN_USE': {
    en: 'Categories or items are still routed to this station: switch it off instead, or change their route first.',
    id: 'Masih ada kategori atau produk yang diarahkan ke stasiun ini: nonaktifkan saja, atau ubah dulu arahnya.',
    fr: 'Des catégories ou des articles vont encore à ce poste : désactivez-le, ou changez d’abord leur destination.',
  },
  'error.STATION_PRINTER_INVALID': {
    en: 'A network printer needs an address (IP) and a port.',
    id: 'Printer jaringan butuh alamat (IP) dan port.',
    fr: 'Une imprimante réseau demande une adresse (IP) et un port.',
  },
  'error.STATION_PRINTER_LOCAL': {
    en: 'A Bluetooth or USB printer belongs to one till: choose « on the till » for this station.',
    id: 'Printer Bluetooth atau USB hanya terhubung ke satu kasir: pilih « di kasir » untuk stasiun ini.',
    fr: 'Une imprimante Bluetooth ou USB appartient à une seule caisse : choisissez « sur la caisse » pour ce poste.',
  },
  'error.STATION_REPLACES_INVALID': {
    en: 'A zone station replaces another active station, for at least one zone.',
    id: 'Stasiun zona menggantikan stasiun aktif lain, untuk minimal satu zona.',
    fr: 'Un poste de zone remplace un autre poste actif, pour au moins une zone.',
  },
  'error.PERMISSION_UNKNOWN': { en: 'Unknown right.', id: 'Izin tidak dikenal.', fr: 'Droit inconnu.' },
  'error.UNKNOWN_STAFF_COMMAND': {
    en: 'Unknown staff operation. Update the app.',
    id: 'Data karyawan tidak dikenal. Perbarui aplikasi.',
    fr: 'Opération d’équipe inconnue. Mettez l’application à jour.',
  },
  'error.CLOCK_ALREADY_IN': {
    en: 'Already clocked in: clock out first.',
    id: 'Sudah absen masuk: absen pulang dulu.',
    fr: 'Arrivée déjà pointée : pointez d’abord la sortie.',
  },
  'error.CLOCK_NOT_IN': { en: 'Clock in first.', id: 'Absen masuk dulu.', fr: 'Pointez d’abord l’arrivée.' },
  'error.BREAK_ALREADY_STARTED': {
    en: 'A break is already running.',
    id: 'Istirahat sedang berjalan.',
    fr: 'Une pause est déjà en cours.',
  },
  'error.BREAK_NOT_STARTED': {
    en: 'No break is running.',
    id: 'Tidak ada istirahat yang berjalan.',
    fr: 'Aucune pause en cours.',
  },
  'error.SELFIE_REQUIRED': {
    en: 'Take a selfie to clock in.',
    id: 'Ambil selfie untuk absen masuk.',
    fr: 'Prenez un selfie pour pointer l’arrivée.',
  },
  'error.SELFIE_DISABLED': {
    en: 'Selfies are not enabled for this store.',
    id: 'Selfie tidak aktif untuk toko ini.',
    fr: 'Les selfies ne sont pas activés pour cette boutique.',
  },
  'error.TIMECLOCK_STAFF_REQUIRED': {
    en: 'Only an active staff profile can clock in or out.',
    id: 'Hanya profil karyawan aktif yang dapat absen masuk atau pulang.',
    fr: 'Seul un profil d’équipe actif peut pointer l’arrivée ou la sortie.',
  },
  'error.TIMECLOCK_MANAGER_REQUIRED': {
    en: 'Only a manager can correct or configure the timesheet.',
    id: 'Hanya manajer yang dapat mengoreksi atau mengatur absensi.',
    fr: 'Seul un responsable peut corriger ou régler les pointages.',
  },
  'error.CORRECTION_REASON_REQUIRED': {
    en: 'Enter the reason for the correction.',
    id: 'Isi alasan koreksi.',
    fr: 'Saisissez le motif de la correction.',
  },
  'error.CLOCK_TIME_IN_FUTURE': {
    en: 'A corrected time cannot be in the future.',
    id: 'Jam yang dikoreksi tidak boleh di masa depan.',
    fr: 'Une heure corrigée ne peut pas être dans le futur.',
  },
  'error.CLOCK_TIME_ORDER': {
    en: 'Times are out of order: check clock-in, breaks and clock-out.',
    id: 'Urutan jam salah: periksa absen masuk, istirahat dan absen pulang.',
    fr: 'Les heures ne se suivent pas : vérifiez l’arrivée, les pauses et la sortie.',
  },
  'error.INVALID_PLANNED_START': {
    en: 'Planned start must be HH:MM.',
    id: 'Jam mulai harus berformat HH:MM.',
    fr: 'L’heure de début prévue doit être au format HH:MM.',
  },
  'error.UNKNOWN_TIME_ENTRY': {
    en: 'Timesheet entry not found.',
    id: 'Catatan absensi tidak ditemukan.',
    fr: 'Pointage introuvable.',
  },
  'error.TIME_ENTRY_EXISTS': {
    en: 'This punch is already recorded.',
    id: 'Absensi ini sudah tercatat.',
    fr: 'Ce pointage est déjà enregistré.',
  },
  'error.TIME_ENTRY_OVERLAP': {
    en: 'This entry overlaps another entry of the same employee.',
    id: 'Catatan ini bertumpuk dengan catatan lain karyawan yang sama.',
    fr: 'Ce pointage chevauche un autre pointage du même membre de l’équipe.',
  },
  'error.TIME_ENTRY_TOO_LONG': {
    en: 'An entry cannot last more than 48 hours.',
    id: 'Satu catatan tidak boleh lebih dari 48 jam.',
    fr: 'Un pointage ne peut pas dépasser 48 heures.',
  },
  'error.TIME_ENTRY_VOIDED': {
    en: 'This entry is cancelled.',
    id: 'Catatan ini sudah dibatalkan.',
    fr: 'Ce pointage est annulé.',
  },
  'error.TEAM_COMMISSION_RULE_INVALID': {
    en: 'This commission rule is not valid (rate above 100 %, tiers not increasing, unknown staff or a start date before the current version).',
    id: 'Aturan komisi ini tidak valid (tarif di atas 100 %, tingkat tidak naik, karyawan tidak dikenal atau tanggal mulai sebelum versi saat ini).',
    fr: 'Cette règle de commission est invalide (taux supérieur à 100 %, paliers non croissants, membre inconnu ou date de début antérieure à la version en cours).',
  },
  'error.TEAM_COMMISSION_OVERLAP': {
    en: 'This period overlaps a validated commission statement.',
    id: 'Periode ini bertumpuk dengan rekap komisi yang sudah disahkan.',
    fr: 'Cette période chevauche un relevé de commissions validé.',
  },
  'error.TEAM_COMMISSION_STALE': {
    en: 'Sales or rules changed since the preview: preview again.',
    id: 'Penjualan atau aturan berubah sejak pratinjau: buat pratinjau lagi.',
    fr: 'Des ventes ou des règles ont changé depuis l’aperçu : refaites l’aperçu.',
  },
  'error.TEAM_COMMISSION_UNKNOWN': {
    en: 'Commission statement not found.',
    id: 'Rekap komisi tidak ditemukan.',
    fr: 'Relevé de commissions introuvable.',
  },
  'error.TEAM_COMMISSION_VOIDED': {
    en: 'This commission statement was voided.',
    id: 'Rekap komisi ini sudah dibatalkan.',
    fr: 'Ce relevé de commissions a été annulé.',
  },
  'error.TEAM_COMMISSION_PAID': {
    en: 'This commission statement is already paid.',
    id: 'Rekap komisi ini sudah dibayar.',
    fr: 'Ce relevé de commissions est déjà payé.',
  },
  'error.INVALID_ADJUSTMENT': {
    en: 'An adjustment needs a non-zero amount and a reason.',
    id: 'Penyesuaian butuh nominal selain nol dan alasan.',
    fr: 'Un ajustement demande un montant non nul et un motif.',
  },
  'error.TEAM_POOL_PERIOD_INVALID': {
    en: 'This pool period is not valid (days in order, at most 31 days, never before a validated period).',
    id: 'Periode uang servis ini tidak valid (hari berurutan, maks. 31 hari, tidak sebelum periode yang sudah disahkan).',
    fr: 'Cette période de cagnotte est invalide (jours dans l’ordre, 31 jours au plus, jamais avant une période validée).',
  },
  'error.TEAM_POOL_OVERLAP': {
    en: 'This period overlaps a validated service charge pool.',
    id: 'Periode ini bertumpuk dengan pembagian uang servis yang sudah disahkan.',
    fr: 'Cette période chevauche une cagnotte du service validée.',
  },
  'error.TEAM_POOL_EMPTY': {
    en: 'Nothing to share in this period (no service charge or nobody clocked in).',
    id: 'Tidak ada yang dibagi di periode ini (tidak ada biaya layanan atau belum ada absensi).',
    fr: 'Rien à partager sur cette période (aucun service facturé ou personne n’a pointé).',
  },
  'error.TEAM_POOL_RETENTION_INVALID': {
    en: 'This retention is not valid (0–10 %, and the retentions never take the whole pot).',
    id: 'Potongan ini tidak valid (0–10 %, dan potongan tidak pernah mengambil seluruh uang servis).',
    fr: 'Cette retenue est invalide (0–10 %, et les retenues ne prennent jamais toute la cagnotte).',
  },
  'error.TEAM_POOL_STALE': {
    en: 'Sales, punches or pools changed since the preview: preview again.',
    id: 'Penjualan, absensi atau uang servis berubah sejak pratinjau: buat pratinjau lagi.',
    fr: 'Des ventes, des pointages ou des cagnottes ont changé depuis l’aperçu : refaites l’aperçu.',
  },
  'error.TEAM_POOL_PRESET_PENDING': {
    en: 'This preset is still to be validated: use the Restaurant preset.',
    id: 'Templat ini belum bisa dipakai: gunakan templat Restoran.',
    fr: 'Ce préréglage reste à valider : utilisez le préréglage Restaurant.',
  },
  'error.TEAM_POOL_UNKNOWN': {
    en: 'Unknown service charge pool.',
    id: 'Uang servis tidak dikenal.',
    fr: 'Cagnotte du service inconnue.',
  },
  'error.TEAM_POOL_VOIDED': {
    en: 'This service charge pool was voided.',
    id: 'Uang servis ini sudah dibatalkan.',
    fr: 'Cette cagnotte du service a été annulée.',
  },
  'error.FISCAL_PERIOD_OPEN': {
    en: 'This month is not over: it cannot be closed yet.',
    id: 'Bulan ini belum selesai: belum dapat ditutup.',
    fr: 'Ce mois n’est pas terminé : il ne peut pas encore être clôturé.',
  },
  'error.FISCAL_PERIOD_ORDER': {
    en: 'Close the previous month first: months are closed in order.',
    id: 'Tutup dulu bulan sebelumnya: bulan ditutup berurutan.',
    fr: 'Clôturez d’abord le mois précédent : les mois se clôturent dans l’ordre.',
  },
  'error.FISCAL_EXPORT_RANGE': {
    en: 'A fiscal export covers at most 366 days.',
    id: 'Ekspor pajak maks. 366 hari.',
    fr: 'Un export fiscal couvre 366 jours au plus.',
  },
  'error.PLUGIN_DISABLED': {
    en: 'This plugin is turned off for this store: the action was set aside, nothing is lost.',
    id: 'Plugin ini nonaktif untuk toko ini: tindakannya disisihkan, tidak ada yang hilang.',
    fr: 'Ce plugin est désactivé pour cette boutique : l’action est mise de côté, rien n’est perdu.',
  },
  'error.PLUGIN_REQUIRED': {
    en: 'Turn on the plugin this one needs first.',
    id: 'Aktifkan dulu plugin yang dibutuhkan plugin ini.',
    fr: 'Activez d’abord le plugin dont celui-ci a besoin.',
  },
  'error.PLUGIN_REQUIRED_BY': {
    en: 'Another active plugin still needs this one: turn it off first.',
    id: 'Plugin aktif lain masih membutuhkan plugin ini: nonaktifkan dulu plugin itu.',
    fr: 'Un autre plugin actif a encore besoin de celui-ci : désactivez-le d’abord.',
  },
  'error.UNKNOWN_PLUGIN': {
    en: 'This plugin is not part of this version of the app.',
    id: 'Plugin ini tidak ada di versi aplikasi ini.',
    fr: 'Ce plugin ne fait pas partie de cette version de l’application.',
  },
  'error.PLUGIN_SETTING_SHOP_ONLY': {
    en: 'This setting applies to every store: change it under “All stores”.',
    id: 'Pengaturan ini berlaku untuk semua toko: ubah di “Semua toko”.',
    fr: 'Ce réglage vaut pour toutes les boutiques : modifiez-le dans « Toutes les boutiques ».',
  },
  'error.LAST_STATION': {
    en: 'At least one active preparation station must remain.',
    id: 'Minimal satu stasiun persiapan harus tetap aktif.',
    fr: 'Il doit rester au moins un poste de préparation actif.',
  },
} satisfies TextRows
