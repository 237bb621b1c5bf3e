import { type TextRows, untranslated } from '../../core/texts.ts'
import { ruleTexts } from './rule-texts.ts'

/** Texts of the Indonesian regional tax: the tax page, its prints, and what the rules say. */
export const texts = {
  ...ruleTexts,
  'plugin.l10n_id.name': {
    en: 'Indonesian regional tax (PBJT)',
    id: 'Pajak daerah Indonesia (PBJT)',
    fr: 'Taxe régionale indonésienne (PBJT)',
  },
  'plugin.l10n_id.description': {
    en: 'Monthly PBJT return recap, month closing, per-receipt export, justified receipt numbers and read-only access for the tax office.',
    id: 'Rekap bulanan SPTPD PBJT, tutup bulan, ekspor per struk, nomor struk yang terjelaskan, dan akses baca untuk Bapenda.',
    fr: 'Récapitulatif mensuel de la déclaration PBJT, clôture du mois, export par reçu, numéros de reçu justifiés et accès en lecture seule pour l’administration fiscale.',
  },

  // Settings
  'plugin.l10n_id.setting.dailyExport': {
    en: 'Export yesterday’s fiscal CSV daily (stores where the plugin is on)',
    id: 'Ekspor CSV pajak kemarin setiap hari (toko dengan plugin aktif)',
    fr: 'Exporter chaque jour le CSV fiscal de la veille (boutiques où le plugin est actif)',
  },
  'plugin.l10n_id.setting.regency': {
    en: 'Regional scale (kabupaten / kota)',
    id: 'Tarif daerah (kabupaten / kota)',
    fr: 'Barème régional (kabupaten / kota)',
  },
  'plugin.l10n_id.setting.serviceInBase': {
    en: "Service charge in the PBJT base (rule = the scale's, yes, no)",
    id: 'Biaya layanan dalam dasar PBJT',
    fr: 'Service dans la base de la PBJT',
  },
  'plugin.l10n_id.setting.thresholdAlert': {
    en: 'Exemption threshold alert (daily summary)',
    id: 'Peringatan batas omzet bebas pajak (ringkasan harian)',
    fr: 'Alerte du seuil d’exonération (résumé du jour)',
  },
  'plugin.l10n_id.setting.emeterai': {
    en: 'e-meterai alert above Rp\u00a05,000,000',
    id: 'Peringatan e-meterai di atas Rp\u00a05.000.000',
    fr: 'Alerte e-meterai au-delà de Rp\u00a05\u00a0000\u00a0000',
  },
  'plugin.l10n_id.setting.pkp': {
    en: 'PKP shop: PPN mention on the receipt',
    id: 'Toko PKP: keterangan PPN di struk',
    fr: 'Boutique PKP : mention PPN sur le reçu',
  },
  'plugin.l10n_id.setting.npwp': {
    en: 'NPWP printed with the PPN (empty = the business NPWP)',
    id: 'NPWP untuk PPN di struk (kosong = NPWP usaha)',
    fr: 'NPWP de la PPN (vide = de l’entreprise)',
  },
  'plugin.l10n_id.setting.ppnTaxId': {
    en: 'PPN tax (id; empty = every line tax)',
    id: 'Pajak PPN (ID; kosong = semua pajak per baris)',
    fr: 'Taxe PPN (identifiant ; vide = toutes)',
  },

  // Tax page
  'plugin.l10n_id.shop': { en: 'Shop', id: 'Toko', fr: 'Boutique' },
  'plugin.l10n_id.notSet': { en: 'not set', id: 'belum diisi', fr: 'non renseigné' },
  'plugin.l10n_id.demo': {
    en: 'No server in the demo: Tax opens on a real shop.',
    id: 'Demo tidak memiliki server: Pajak terbuka di toko sungguhan.',
    fr: 'Pas de serveur dans la démo : Taxes s’ouvre sur une vraie boutique.',
  },
  'plugin.l10n_id.inactive': {
    en: 'The tax plugin is not active for this shop.',
    id: 'Plugin pajak tidak aktif untuk toko ini.',
    fr: 'Le plugin fiscal n’est pas actif pour cette boutique.',
  },
  'plugin.l10n_id.offline': {
    en: 'A connection is required to read Tax.',
    id: 'Perlu koneksi untuk membuka Pajak.',
    fr: 'Une connexion est nécessaire pour lire Taxes.',
  },
  'plugin.l10n_id.offline.since': {
    en: 'No connection. These figures were read on {when}.',
    id: 'Tidak ada koneksi. Angka ini dibaca {when}.',
    fr: 'Pas de connexion. Ces chiffres ont été lus le {when}.',
  },
  'plugin.l10n_id.loading': { en: 'Loading…', id: 'Memuat…', fr: 'Chargement…' },
  'plugin.l10n_id.retry': { en: 'Retry', id: 'Coba lagi', fr: 'Réessayer' },
  'plugin.l10n_id.month': { en: 'Tax month', id: 'Masa pajak', fr: 'Mois fiscal' },
  'plugin.l10n_id.month.apply': { en: 'Show', id: 'Tampilkan', fr: 'Afficher' },
  'plugin.l10n_id.status.open': { en: 'Open', id: 'Terbuka', fr: 'Ouvert' },
  'plugin.l10n_id.status.closed': { en: 'Closed', id: 'Ditutup', fr: 'Clôturé' },

  // Month recap
  'plugin.l10n_id.recap': { en: 'Monthly PBJT return', id: 'Rekap bulanan PBJT', fr: 'Déclaration mensuelle PBJT' },
  'plugin.l10n_id.recap.documentsHelp': {
    en: '{count} documents · {sales} sales · {refunds} refunds · {voids} voids',
    id: '{count} dokumen · {sales} penjualan · {refunds} refund · {voids} pembatalan',
    fr: '{count} documents · {sales} ventes · {refunds} remboursements · {voids} annulations',
  },
  'plugin.l10n_id.recap.base': { en: 'Declared tax base', id: 'Dasar pengenaan dilaporkan', fr: 'Base déclarée' },
  'plugin.l10n_id.recap.pbjt': { en: 'PBJT declared', id: 'PBJT dilaporkan', fr: 'PBJT déclarée' },
  'plugin.l10n_id.recap.classHelp': {
    en: '{count} documents · base {base}',
    id: '{count} dokumen · dasar {base}',
    fr: '{count} documents · base {base}',
  },
  'plugin.l10n_id.recap.regularisation': { en: 'Regularisation', id: 'Pembetulan', fr: 'Régularisation' },
  'plugin.l10n_id.recap.regularisationHelp': {
    en: '{count} documents of months already closed ({months})',
    id: '{count} dokumen dari bulan yang sudah ditutup ({months})',
    fr: '{count} documents de mois déjà clôturés ({months})',
  },
  'plugin.l10n_id.recap.previous': {
    en: 'Change from {month}',
    id: 'Perubahan dari {month}',
    fr: 'Écart avec {month}',
  },
  'plugin.l10n_id.recap.frozen': {
    en: 'Month frozen on {when}',
    id: 'Bulan dikunci pada {when}',
    fr: 'Mois figé le {when}',
  },
  'plugin.l10n_id.recap.frozenHelp': {
    en: 'Figures stored at closing, never recomputed · history up to #{seq}',
    id: 'Angka disimpan saat penutupan, tidak dihitung ulang · riwayat sampai #{seq}',
    fr: 'Chiffres enregistrés à la clôture, jamais recalculés · historique jusqu’à #{seq}',
  },

  // Month closing
  'plugin.l10n_id.closeMonth': { en: 'Close month', id: 'Tutup bulan', fr: 'Clôturer le mois' },
  'plugin.l10n_id.closing': { en: 'Month closing', id: 'Penutupan bulan', fr: 'Clôture du mois' },
  'plugin.l10n_id.closing.running': {
    en: 'This month still runs. It can be closed once it is over.',
    id: 'Bulan ini masih berjalan. Tutup bulan setelah bulannya selesai.',
    fr: 'Ce mois est encore en cours. Il se clôture une fois terminé.',
  },
  'plugin.l10n_id.closing.help': {
    en: 'Tutup bulan: once closed the month is frozen. Months are closed in order.',
    id: 'Tutup bulan: setelah ditutup, bulan dikunci. Bulan ditutup berurutan.',
    fr: 'Tutup bulan : une fois clôturé, le mois est figé. Les mois se clôturent dans l’ordre.',
  },
  'plugin.l10n_id.closing.done': {
    en: 'This month is closed and frozen.',
    id: 'Bulan ini sudah ditutup dan dikunci.',
    fr: 'Ce mois est clôturé et figé.',
  },
  'plugin.l10n_id.close.help': {
    en: 'Freezes the recap of {month}',
    id: 'Mengunci rekap {month}',
    fr: 'Fige le récapitulatif de {month}',
  },
  'plugin.l10n_id.close.confirm': {
    en: 'Close {month}? The recap will be frozen. A sale of that month that still arrives counts in the next open month.',
    id: 'Tutup {month}? Rekap akan dikunci. Penjualan bulan itu yang masih menyusul dihitung di bulan terbuka berikutnya.',
    fr: 'Clôturer {month} ? Le récapitulatif sera figé. Une vente de ce mois qui arrive encore comptera dans le prochain mois ouvert.',
  },
  'plugin.l10n_id.close.done': { en: '{month} closed.', id: '{month} ditutup.', fr: '{month} clôturé.' },
  'plugin.l10n_id.periods.row': {
    en: 'Closed on {when} · {documents} documents · PBJT {pbjt}',
    id: 'Ditutup {when} · {documents} dokumen · PBJT {pbjt}',
    fr: 'Clôturé le {when} · {documents} documents · PBJT {pbjt}',
  },

  // Receipt numbering
  'plugin.l10n_id.gaps': { en: 'Justified numbers', id: 'Nomor terjelaskan', fr: 'Numéros justifiés' },
  'plugin.l10n_id.gaps.help': {
    en: '{justified} justified · {open} unexplained',
    id: '{justified} terjelaskan · {open} belum dijelaskan',
    fr: '{justified} justifiés · {open} inexpliqués',
  },
  'plugin.l10n_id.gaps.none': {
    en: 'No gap in the numbering over the month.',
    id: 'Tidak ada nomor yang terlewat bulan ini.',
    fr: 'Aucun trou dans la numérotation du mois.',
  },
  'plugin.l10n_id.gaps.justified': { en: 'Justified', id: 'Terjelaskan', fr: 'Justifié' },
  'plugin.l10n_id.gaps.open': { en: 'To explain', id: 'Perlu dijelaskan', fr: 'À expliquer' },
  'plugin.l10n_id.gaps.unexplained': {
    en: 'Number missing, no refusal recorded',
    id: 'Nomor hilang, tidak ada penolakan tercatat',
    fr: 'Numéro manquant, aucun refus enregistré',
  },

  // History chain
  'plugin.l10n_id.verify': { en: 'Integrity', id: 'Keutuhan data', fr: 'Intégrité' },
  'plugin.l10n_id.verify.ok': {
    en: 'Integrity verified from {from} to {to}',
    id: 'Keutuhan data sudah diperiksa dari {from} sampai {to}',
    fr: 'Intégrité vérifiée du {from} au {to}',
  },
  'plugin.l10n_id.verify.broken': {
    en: 'Chain broken at #{seq}',
    id: 'Riwayat tidak utuh sejak #{seq}',
    fr: 'Historique altéré à partir de #{seq}',
  },
  'plugin.l10n_id.verify.help': {
    en: '{checked} entries checked',
    id: '{checked} entri diperiksa',
    fr: '{checked} entrées vérifiées',
  },
  'plugin.l10n_id.verify.intact': { en: 'Intact', id: 'Utuh', fr: 'Intacte' },
  'plugin.l10n_id.verify.alert': { en: 'Broken', id: 'Tidak utuh', fr: 'Rompue' },
  'plugin.l10n_id.verify.again': { en: 'Verify again', id: 'Periksa lagi', fr: 'Vérifier à nouveau' },
  'plugin.l10n_id.verify.run': {
    en: 'Verify the integrity of {month}',
    id: 'Periksa keutuhan data {month}',
    fr: 'Vérifier l’intégrité de {month}',
  },
  'plugin.l10n_id.verify.runHelp': {
    en: "Checks the month's history chain (a few seconds).",
    id: 'Memeriksa apakah riwayat bulan ini utuh (beberapa detik).',
    fr: 'Vérifie la chaîne d’historique du mois (quelques secondes).',
  },

  // Exports and prints
  'plugin.l10n_id.exports': { en: 'Exports', id: 'Ekspor', fr: 'Exports' },
  'plugin.l10n_id.exports.help': {
    en: 'Files for the Bapenda or your accountant, one month at a time.',
    id: 'File untuk Bapenda atau akuntan Anda, satu bulan sekali ekspor.',
    fr: 'Fichiers pour le Bapenda ou votre comptable, un mois à la fois.',
  },
  'plugin.l10n_id.export.transactionsCsv': {
    en: 'Transactions (CSV)',
    id: 'Transaksi (CSV)',
    fr: 'Transactions (CSV)',
  },
  'plugin.l10n_id.export.transactionsJson': {
    en: 'Transactions (JSON)',
    id: 'Transaksi (JSON)',
    fr: 'Transactions (JSON)',
  },
  'plugin.l10n_id.export.recapCsv': {
    en: 'SPTPD recap (CSV)',
    id: 'Rekap SPTPD (CSV)',
    fr: 'Récapitulatif SPTPD (CSV)',
  },
  'plugin.l10n_id.export.help': { en: 'Month {month}', id: 'Bulan {month}', fr: 'Mois {month}' },
  'plugin.l10n_id.export.done': { en: 'File downloaded.', id: 'File diunduh.', fr: 'Fichier téléchargé.' },
  'plugin.l10n_id.print.preview': {
    en: 'Printable recap (A4 / PDF)',
    id: 'Rekap siap cetak (A4 / PDF)',
    fr: 'Récapitulatif imprimable (A4 / PDF)',
  },
  'plugin.l10n_id.print.help': {
    en: 'Preview, then save as PDF or print.',
    id: 'Pratinjau, lalu simpan sebagai PDF atau cetak.',
    fr: 'Aperçu, puis enregistrer en PDF ou imprimer.',
  },
  'plugin.l10n_id.print.action': {
    en: 'Print / Save PDF',
    id: 'Cetak / Simpan PDF',
    fr: 'Imprimer / Enregistrer en PDF',
  },
  'plugin.l10n_id.print.provisional': {
    en: 'Provisional — month still open',
    id: 'Sementara — bulan masih terbuka',
    fr: 'Provisoire — mois encore ouvert',
  },
  'plugin.l10n_id.print.closed': { en: 'Closed on {when}', id: 'Ditutup {when}', fr: 'Clôturé le {when}' },
  'plugin.l10n_id.print.figures': { en: 'e-SPTPD figures', id: 'Angka e-SPTPD', fr: 'Chiffres e-SPTPD' },
  'plugin.l10n_id.print.unclassified': { en: 'Unclassified', id: 'Tanpa klasifikasi', fr: 'Non classé' },
  'plugin.l10n_id.print.classBase': { en: 'Base {taxClass}', id: 'Dasar {taxClass}', fr: 'Base {taxClass}' },
  'plugin.l10n_id.print.classPbjt': { en: 'PBJT {taxClass}', id: 'PBJT {taxClass}', fr: 'PBJT {taxClass}' },
  'plugin.l10n_id.print.service': {
    en: 'Service charge in base',
    id: 'Biaya layanan dalam dasar',
    fr: 'Service dans la base',
  },
  'plugin.l10n_id.print.nonTaxable': { en: 'Sales without PBJT', id: 'Penjualan tanpa PBJT', fr: 'Ventes sans PBJT' },
  'plugin.l10n_id.print.refunds': { en: 'Refunds (base)', id: 'Refund (dasar)', fr: 'Remboursements (base)' },
  'plugin.l10n_id.print.voids': { en: 'Voids', id: 'Pembatalan', fr: 'Annulations' },
  'plugin.l10n_id.print.regularisationBase': {
    en: 'Regularisation base',
    id: 'Dasar pembetulan',
    fr: 'Base de régularisation',
  },
  'plugin.l10n_id.print.regularisationPbjt': {
    en: 'Regularisation PBJT',
    id: 'PBJT pembetulan',
    fr: 'PBJT de régularisation',
  },
  'plugin.l10n_id.print.declaredBase': { en: 'Declared base', id: 'Dasar dilaporkan', fr: 'Base déclarée' },
  'plugin.l10n_id.print.declaredPbjt': { en: 'Declared PBJT', id: 'PBJT dilaporkan', fr: 'PBJT déclarée' },
  'plugin.l10n_id.print.changeBase': {
    en: 'Base change from {month}',
    id: 'Perubahan dasar dari {month}',
    fr: 'Écart de base avec {month}',
  },
  'plugin.l10n_id.print.changePbjt': {
    en: 'PBJT change from {month}',
    id: 'Perubahan PBJT dari {month}',
    fr: 'Écart de PBJT avec {month}',
  },

  // VAT
  'plugin.l10n_id.ppn.group': {
    en: 'Monthly VAT summary',
    id: 'Rekap PPN bulanan',
    fr: 'Récapitulatif mensuel de TVA',
  },
  'plugin.l10n_id.ppn.title': {
    en: 'Monthly VAT summary (Rekap PPN)',
    id: 'Rekap PPN bulanan',
    fr: 'Récapitulatif mensuel de TVA (Rekap PPN)',
  },
  'plugin.l10n_id.ppn.help': {
    en: 'Monthly PPN summary of a PKP shop, from the amounts frozen on the receipts. An aid for the monthly VAT return, not a tax invoice.',
    id: 'Rekap PPN bulanan toko PKP, dari jumlah yang tersimpan di struk. Alat bantu untuk SPT Masa PPN, bukan faktur pajak.',
    fr: 'Récapitulatif PPN mensuel d’une boutique PKP, d’après les montants figés sur les reçus. Une aide pour la déclaration mensuelle de TVA, pas une facture fiscale.',
  },
  'plugin.l10n_id.ppn.rate': untranslated('PPN {rate}%'),
  'plugin.l10n_id.ppn.rowHelp': {
    en: '{count} receipts · base {dpp} · other-value base {lain}',
    id: '{count} struk · DPP {dpp} · DPP nilai lain {lain}',
    fr: '{count} reçus · base {dpp} · base autre valeur {lain}',
  },
  'plugin.l10n_id.ppn.total': { en: 'Net total', id: 'Total bersih', fr: 'Total net' },
  'plugin.l10n_id.ppn.totalHelp': {
    en: '{count} receipts · base {dpp} · other-value base {lain}',
    id: '{count} struk · DPP {dpp} · DPP nilai lain {lain}',
    fr: '{count} reçus · base {dpp} · base autre valeur {lain}',
  },
  'plugin.l10n_id.ppn.none': { en: 'No PPN this month.', id: 'Tidak ada PPN bulan ini.', fr: 'Aucune PPN ce mois-ci.' },
  'plugin.l10n_id.ppn.preview': {
    en: 'Printable VAT summary (A4 / PDF)',
    id: 'Rekap PPN siap cetak (A4 / PDF)',
    fr: 'Récapitulatif de TVA imprimable (A4 / PDF)',
  },
  'plugin.l10n_id.ppn.csv': { en: 'VAT summary (CSV)', id: 'Rekap PPN (CSV)', fr: 'Récapitulatif de TVA (CSV)' },
  'plugin.l10n_id.ppn.ppn': { en: 'PPN collected', id: 'PPN dipungut', fr: 'PPN collectée' },
  'plugin.l10n_id.ppn.refunds': { en: 'Refunds', id: 'Refund', fr: 'Remboursements' },
  'plugin.l10n_id.ppn.dpp': { en: 'Tax base (DPP)', id: 'Dasar pengenaan pajak (DPP)', fr: 'Base imposable (DPP)' },
  'plugin.l10n_id.ppn.lain': {
    en: 'Other-value base (11/12)',
    id: 'DPP nilai lain (11/12)',
    fr: 'Base autre valeur (11/12)',
  },
  'plugin.l10n_id.ppn.receipts': { en: 'Receipts', id: 'Struk', fr: 'Reçus' },

  // Accesses of the tax office and their journal
  'plugin.l10n_id.access': { en: 'Bapenda access', id: 'Akses Bapenda', fr: 'Accès Bapenda' },
  'plugin.l10n_id.access.help': {
    en: 'Read-only for the inspector: token shown once, revocable at any time.',
    id: 'Hanya baca untuk petugas: token ditampilkan sekali, dapat dicabut kapan saja.',
    fr: 'Lecture seule pour l’inspecteur : jeton affiché une fois, révocable à tout moment.',
  },
  'plugin.l10n_id.access.new': { en: 'New access', id: 'Akses baru', fr: 'Nouvel accès' },
  'plugin.l10n_id.access.label': { en: 'Access name', id: 'Nama akses', fr: 'Nom de l’accès' },
  'plugin.l10n_id.access.stores': { en: 'Shops', id: 'Toko', fr: 'Boutiques' },
  'plugin.l10n_id.access.storesHelp': {
    en: 'The shops the inspector may read.',
    id: 'Toko yang boleh dibaca petugas.',
    fr: 'Les boutiques que l’inspecteur peut consulter.',
  },
  'plugin.l10n_id.access.expiresAt': { en: 'Expires on', id: 'Berakhir pada', fr: 'Expire le' },
  'plugin.l10n_id.access.expiresHelp': {
    en: 'Leave empty for the default duration.',
    id: 'Kosongkan untuk masa berlaku bawaan.',
    fr: 'Laissez vide pour la durée par défaut.',
  },
  'plugin.l10n_id.access.labelRequired': {
    en: 'Name this access.',
    id: 'Beri nama akses ini.',
    fr: 'Nommez cet accès.',
  },
  'plugin.l10n_id.access.storeRequired': {
    en: 'Pick at least one shop.',
    id: 'Pilih minimal satu toko.',
    fr: 'Choisissez au moins une boutique.',
  },
  'plugin.l10n_id.access.created': {
    en: 'Access created: {name}',
    id: 'Akses dibuat: {name}',
    fr: 'Accès créé : {name}',
  },
  'plugin.l10n_id.access.shownOnce': {
    en: 'Copy this token now: it will never be shown again.',
    id: 'Salin token ini sekarang: tidak akan ditampilkan lagi.',
    fr: 'Copiez ce jeton maintenant : il ne sera plus jamais affiché.',
  },
  'plugin.l10n_id.access.token': { en: 'Token', id: 'Token', fr: 'Jeton' },
  'plugin.l10n_id.access.copy': { en: 'Copy', id: 'Salin', fr: 'Copier' },
  'plugin.l10n_id.access.copied': { en: 'Token copied.', id: 'Token disalin.', fr: 'Jeton copié.' },
  'plugin.l10n_id.access.copyManual': {
    en: 'Copy failed: select the token by hand.',
    id: 'Gagal menyalin: pilih token secara manual.',
    fr: 'Échec de la copie : sélectionnez le jeton à la main.',
  },
  'plugin.l10n_id.access.done': { en: 'Done', id: 'Selesai', fr: 'Terminé' },
  'plugin.l10n_id.access.active': { en: 'Active', id: 'Aktif', fr: 'Actif' },
  'plugin.l10n_id.access.revoked': { en: 'Revoked', id: 'Dicabut', fr: 'Révoqué' },
  'plugin.l10n_id.access.expired': { en: 'Expired', id: 'Kedaluwarsa', fr: 'Expiré' },
  'plugin.l10n_id.access.lastUsed': {
    en: 'last call {when}',
    id: 'akses terakhir {when}',
    fr: 'dernier accès {when}',
  },
  'plugin.l10n_id.access.lastUsedLabel': { en: 'Last call', id: 'Akses terakhir', fr: 'Dernier accès' },
  'plugin.l10n_id.access.never': { en: 'Never', id: 'Belum pernah', fr: 'Jamais' },
  'plugin.l10n_id.access.prefix': { en: 'Token start', id: 'Awal token', fr: 'Début du jeton' },
  'plugin.l10n_id.access.createdAt': { en: 'Created on', id: 'Dibuat pada', fr: 'Créé le' },
  'plugin.l10n_id.access.revoke': { en: 'Revoke', id: 'Cabut', fr: 'Révoquer' },
  'plugin.l10n_id.access.revokedToast': {
    en: 'Access {name} revoked.',
    id: 'Akses {name} dicabut.',
    fr: 'Accès {name} révoqué.',
  },
  'plugin.l10n_id.log': { en: 'Call journal', id: 'Riwayat akses', fr: 'Journal des accès' },
  'plugin.l10n_id.log.help': {
    en: 'Every call of the inspector, refused or not.',
    id: 'Setiap kali petugas membuka data, ditolak atau tidak.',
    fr: 'Chaque accès de l’inspecteur, refusé ou non.',
  },
  'plugin.l10n_id.log.empty': { en: 'No call yet.', id: 'Belum pernah diakses.', fr: 'Aucun accès pour l’instant.' },
  'plugin.l10n_id.log.rows': { en: '{count} rows', id: '{count} baris', fr: '{count} lignes' },
  'plugin.l10n_id.log.refresh': { en: 'Refresh', id: 'Muat ulang', fr: 'Actualiser' },

  // Stamp duty
  'plugin.l10n_id.meterai.checkout': {
    en: 'Payment above Rp\u00a05,000,000: this receipt needs an e-meterai of {amount} (affixed separately, not bought at the till).',
    id: 'Pembayaran di atas Rp\u00a05.000.000: struk ini memerlukan e-meterai {amount} (dibubuhkan terpisah, tidak dibeli di kasir).',
    fr: 'Paiement au-delà de Rp\u00a05\u00a0000\u00a0000 : ce reçu demande un e-meterai de {amount} (apposé à part, non acheté à la caisse).',
  },

  // Regional scale and the taxes it proposes
  'plugin.l10n_id.scale.group': { en: 'Regional scale', id: 'Tarif daerah', fr: 'Barème régional' },
  'plugin.l10n_id.scale.help': {
    en: 'Plugin data, picked by the owner. Nothing applies without your confirmation.',
    id: 'Data plugin, dipilih pemilik. Tidak ada yang diterapkan tanpa konfirmasi Anda.',
    fr: 'Données du plugin, choisies par le propriétaire. Rien ne s’applique sans votre confirmation.',
  },
  'plugin.l10n_id.scale.none': { en: 'No scale picked', id: 'Tarif belum dipilih', fr: 'Aucun barème choisi' },
  'plugin.l10n_id.scale.change': {
    en: 'Change in Settings › Plugins',
    id: 'Ubah di Pengaturan › Plugin',
    fr: 'À modifier dans Réglages › Plugins',
  },
  'plugin.l10n_id.scale.from': {
    en: 'In force since {date}',
    id: 'Berlaku sejak {date}',
    fr: 'En vigueur depuis le {date}',
  },
  'plugin.l10n_id.scale.next': {
    en: 'New version in force on {date}',
    id: 'Versi baru berlaku pada {date}',
    fr: 'Nouvelle version en vigueur le {date}',
  },
  'plugin.l10n_id.scale.notYet': {
    en: 'Not in force on this day',
    id: 'Belum berlaku pada hari ini',
    fr: 'Pas encore en vigueur ce jour',
  },
  'plugin.l10n_id.scale.rate': { en: '{rate}%', id: '{rate}%', fr: '{rate} %' },
  'plugin.l10n_id.scale.unknownRate': { en: 'Rate unknown', id: 'Tarif tidak diketahui', fr: 'Taux inconnu' },
  'plugin.l10n_id.scale.threshold': {
    en: 'Exemption threshold / month',
    id: 'Batas omzet bebas pajak / bulan',
    fr: 'Seuil d’exonération / mois',
  },
  'plugin.l10n_id.scale.thresholdUnknown': { en: 'Unknown', id: 'Tidak diketahui', fr: 'Inconnu' },
  'plugin.l10n_id.scale.confirm': { en: 'To confirm', id: 'Perlu dipastikan', fr: 'À confirmer' },
  'plugin.l10n_id.proposal.group': {
    en: 'Proposed regional taxes',
    id: 'Usulan pajak daerah',
    fr: 'Taxes régionales proposées',
  },
  'plugin.l10n_id.proposal.help': {
    en: "This scale compared with the shop's taxes. Rates to confirm are left unticked. Apply here or in Settings › Tax.",
    id: 'Tarif ini dibandingkan dengan pajak toko. Tarif yang perlu dipastikan tidak dicentang. Terapkan di sini atau di Pengaturan › Pajak dan struk.',
    fr: 'Ce barème comparé aux taxes de la boutique. Les taux à confirmer restent décochés. À appliquer ici ou dans Réglages › Taxes.',
  },
  'plugin.l10n_id.proposal.same': { en: 'In place', id: 'Sudah sesuai', fr: 'En place' },
  'plugin.l10n_id.proposal.create': { en: 'To create', id: 'Akan dibuat', fr: 'À créer' },
  'plugin.l10n_id.proposal.update': {
    en: 'Change {from}% → {to}%',
    id: 'Ubah {from}% → {to}%',
    fr: 'Changer {from} % → {to} %',
  },
  'plugin.l10n_id.proposal.label': { en: 'Change label', id: 'Ubah label', fr: 'Changer le libellé' },
  'plugin.l10n_id.proposal.unknown': {
    en: 'No rate (to confirm with the Bapenda): {classes}',
    id: 'Tanpa tarif (pastikan dengan Bapenda): {classes}',
    fr: 'Sans taux (à confirmer auprès du Bapenda) : {classes}',
  },
  'plugin.l10n_id.proposal.apply': { en: 'Apply the proposal', id: 'Terapkan usulan', fr: 'Appliquer la proposition' },
  'plugin.l10n_id.proposal.applyBody': {
    en: 'The ticked taxes are written by the engine (Settings › Tax). Nothing changes without this confirmation.',
    id: 'Pajak yang dicentang disimpan ke Pengaturan › Pajak dan struk. Tidak ada yang berubah tanpa konfirmasi ini.',
    fr: 'Les taxes cochées sont enregistrées dans Réglages › Taxes. Rien ne change sans cette confirmation.',
  },
  'plugin.l10n_id.proposal.applied': {
    en: 'Proposal applied: {count} taxes',
    id: 'Usulan diterapkan: {count} pajak',
    fr: 'Proposition appliquée : {count} taxes',
  },
  'plugin.l10n_id.proposal.nothing': { en: 'Nothing ticked', id: 'Tidak ada yang dicentang', fr: 'Rien de coché' },
  'plugin.l10n_id.base.group': { en: 'Base and mentions', id: 'Dasar dan keterangan', fr: 'Base et mentions' },
  'plugin.l10n_id.base.title': {
    en: 'Service charge in the PBJT base',
    id: 'Biaya layanan dalam dasar PBJT',
    fr: 'Service dans la base de la PBJT',
  },
  'plugin.l10n_id.base.yes': { en: 'Yes', id: 'Ya', fr: 'Oui' },
  'plugin.l10n_id.base.no': { en: 'No', id: 'Tidak', fr: 'Non' },
  'plugin.l10n_id.base.rule': {
    en: "{value} (the scale's rule)",
    id: '{value} (aturan tarif)',
    fr: '{value} (règle du barème)',
  },
  'plugin.l10n_id.base.example': {
    en: '{price} + service {service} → PBJT {withService} (service in the base) · {withoutService} (service outside)',
    id: '{price} + layanan {service} → PBJT {withService} (layanan dalam dasar) · {withoutService} (layanan di luar)',
    fr: '{price} + service {service} → PBJT {withService} (service dans la base) · {withoutService} (service hors base)',
  },
  'plugin.l10n_id.base.noExample': {
    en: 'The example shows once the shop has a service charge and a regional tax.',
    id: 'Contoh tampil setelah toko punya biaya layanan dan pajak daerah.',
    fr: 'L’exemple s’affiche dès que la boutique a un service et une taxe régionale.',
  },
  'plugin.l10n_id.state.on': { en: 'On', id: 'Aktif', fr: 'Activé' },
  'plugin.l10n_id.state.off': { en: 'Off', id: 'Nonaktif', fr: 'Désactivé' },
  'plugin.l10n_id.pkp.npwp': untranslated('NPWP {npwp}'),

  // Outages to report
  'plugin.l10n_id.banner.outage': {
    en: 'Till offline for {hours} h: an outage must be reported to the Bapenda within 24 h (Tax).',
    id: 'Kasir offline selama {hours} jam: gangguan wajib dilaporkan ke Bapenda dalam 24 jam (Pajak).',
    fr: 'Caisse hors ligne depuis {hours} h : une panne doit être signalée au Bapenda sous 24 h (Taxes).',
  },

  // What its settings may be, where people choose
  'value.l10n_id.serviceInBase.rule': { en: 'Rule of the scale', id: 'Ikut aturan tarif', fr: 'Règle du barème' },
  'value.l10n_id.serviceInBase.yes': { en: 'Yes', id: 'Ya', fr: 'Oui' },
  'value.l10n_id.serviceInBase.no': { en: 'No', id: 'Tidak', fr: 'Non' },
  'value.l10n_id.regency.': { en: 'None', id: 'Tidak ada', fr: 'Aucun' },
  'value.l10n_id.regency.lombok_utara': untranslated('Kabupaten Lombok Utara'),
  'value.l10n_id.regency.lombok_barat': untranslated('Kabupaten Lombok Barat'),
  'value.l10n_id.regency.mataram': untranslated('Kota Mataram'),
  'value.l10n_id.regency.denpasar': untranslated('Kota Denpasar'),
  'value.l10n_id.regency.gianyar': untranslated('Kabupaten Gianyar'),
  'value.l10n_id.regency.badung': untranslated('Kabupaten Badung'),

  // Its page in the menu
  'nav.fiscal': { en: 'Tax', id: 'Pajak', fr: 'Taxes' },
  'nav.short.fiscal': { en: 'Tax', id: 'Pajak', fr: 'Taxes' },
} satisfies TextRows
