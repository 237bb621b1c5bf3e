import type { TextRows } from '../core/texts.ts'

/** Documents that staff submit, transfers and tasks. */
export const staff = {
  'error.INVALID_TRANSFER': {
    en: 'A transfer needs two different stores.',
    id: 'Transfer butuh dua toko yang berbeda.',
    fr: 'Un transfert demande deux boutiques différentes.',
  },
  'error.STAFF_FEATURE_DISABLED': {
    en: 'This feature is disabled by your manager for this store.',
    id: 'Fitur ini dinonaktifkan manajer Anda untuk toko ini.',
    fr: 'Cette fonction est désactivée par votre responsable pour cette boutique.',
  },
  'error.STAFF_MANAGER_REQUIRED': {
    en: 'Only a manager can do this.',
    id: 'Hanya manajer yang dapat melakukannya.',
    fr: 'Seul un responsable peut le faire.',
  },
  'error.STAFF_PROFILE_REQUIRED': {
    en: 'Sign in with an active staff profile and its PIN.',
    id: 'Masuk dengan profil karyawan aktif dan PIN-nya.',
    fr: 'Connectez-vous avec un profil d’équipe actif et son code PIN.',
  },
  'error.STAFF_DOCUMENT_EXISTS': {
    en: 'This declaration was already submitted.',
    id: 'Laporan ini sudah dikirim.',
    fr: 'Cette déclaration a déjà été envoyée.',
  },
  'error.STAFF_DOCUMENT_FINAL': {
    en: 'This declaration is already approved or rejected.',
    id: 'Laporan ini sudah disetujui atau ditolak.',
    fr: 'Cette déclaration est déjà approuvée ou refusée.',
  },
  'error.STAFF_DOCUMENT_NOT_REVIEWABLE': {
    en: 'This declaration follows its own approval flow.',
    id: 'Laporan ini punya alur persetujuan sendiri.',
    fr: 'Cette déclaration suit son propre circuit d’approbation.',
  },
  'error.NOTE_REQUIRED': { en: 'A note is required.', id: 'Catatan wajib diisi.', fr: 'Une note est obligatoire.' },
  'error.UNKNOWN_REASON': {
    en: 'Choose one of the configured reasons.',
    id: 'Pilih salah satu alasan yang tersedia.',
    fr: 'Choisissez l’un des motifs configurés.',
  },
  'error.UNKNOWN_STOCK_OPERATION': {
    en: 'Choose a configured stock movement type.',
    id: 'Pilih jenis mutasi stok yang tersedia.',
    fr: 'Choisissez un type de mouvement de stock configuré.',
  },
  'error.COUNT_SESSION_UNAVAILABLE': {
    en: 'This count session is closed or belongs to another store.',
    id: 'Sesi hitung ini sudah ditutup atau milik toko lain.',
    fr: 'Cette session de comptage est close ou appartient à une autre boutique.',
  },
  'error.COUNT_OUT_OF_SCOPE': {
    en: 'This item is outside this count.',
    id: 'Produk ini di luar hitungan ini.',
    fr: 'Cet article est hors de ce comptage.',
  },
  'error.COUNT_TIME_IN_FUTURE': {
    en: 'A count time cannot be after its submission. Check the device clock.',
    id: 'Jam hitung tidak boleh setelah pengirimannya. Periksa jam perangkat.',
    fr: 'L’heure d’un comptage ne peut pas suivre son envoi. Vérifiez l’horloge de l’appareil.',
  },
  'error.COUNT_UNCOUNTED_DECISION': {
    en: 'A full count needs a decision for the items nobody counted: set them to 0 or keep their stock.',
    id: 'Hitung penuh butuh keputusan untuk produk yang tidak dihitung: jadikan 0 atau pertahankan stoknya.',
    fr: 'Un comptage complet demande une décision pour les articles non comptés : les mettre à 0 ou garder leur stock.',
  },
  'error.RECOUNT_REQUIRED': {
    en: 'Excluding the first counter only applies to a recount.',
    id: 'Mengecualikan penghitung pertama hanya berlaku untuk hitung ulang.',
    fr: 'Écarter le premier compteur ne vaut que pour un recomptage.',
  },
  'error.RECOUNT_OTHER_STAFF': {
    en: 'Another person must do this recount.',
    id: 'Hitung ulang ini harus dilakukan orang lain.',
    fr: 'Une autre personne doit faire ce recomptage.',
  },
  'error.UNKNOWN_SCOPE': {
    en: 'Unknown item or category in the count scope.',
    id: 'Produk atau kategori tidak dikenal dalam cakupan hitungan.',
    fr: 'Article ou catégorie inconnu dans le périmètre du comptage.',
  },
  'error.DELIVERY_UNAVAILABLE': {
    en: 'This expected delivery is closed or belongs to another store.',
    id: 'Kiriman yang ditunggu ini sudah ditutup atau milik toko lain.',
    fr: 'Cette livraison attendue est close ou appartient à une autre boutique.',
  },
  'error.EMPTY_DELIVERY': {
    en: 'Count at least one item or report a delivery problem.',
    id: 'Hitung minimal satu produk atau laporkan masalah kiriman.',
    fr: 'Comptez au moins un article ou signalez un problème de livraison.',
  },
  'error.UNKNOWN_ANOMALY': {
    en: 'Choose a configured delivery problem.',
    id: 'Pilih masalah kiriman yang tersedia.',
    fr: 'Choisissez un problème de livraison configuré.',
  },
  'error.UNKNOWN_TASK': { en: 'Task not found.', id: 'Tugas tidak ditemukan.', fr: 'Tâche introuvable.' },
  'error.TASK_EXISTS': {
    en: 'A task already exists for this session.',
    id: 'Sudah ada tugas untuk sesi ini.',
    fr: 'Une tâche existe déjà pour cette session.',
  },
  'error.TASK_COMPLETED': {
    en: 'This task is already completed.',
    id: 'Tugas ini sudah selesai.',
    fr: 'Cette tâche est déjà terminée.',
  },
  'error.TASK_UNAVAILABLE': {
    en: 'Choose the task to complete.',
    id: 'Pilih tugas yang akan diselesaikan.',
    fr: 'Choisissez la tâche à terminer.',
  },
  'error.TASK_STORE_MISMATCH': {
    en: 'This task belongs to another store.',
    id: 'Tugas ini milik toko lain.',
    fr: 'Cette tâche appartient à une autre boutique.',
  },
  'error.TRANSFER_ROUTE_DENIED': {
    en: 'This store cannot request stock from that source store.',
    id: 'Toko ini tidak dapat meminta stok dari toko sumber itu.',
    fr: 'Cette boutique ne peut pas demander de stock à cette boutique source.',
  },
  'error.TRANSFER_NOT_REQUESTED': {
    en: 'Only a requested transfer can be approved.',
    id: 'Hanya transfer yang diminta yang dapat disetujui.',
    fr: 'Seul un transfert demandé peut être approuvé.',
  },
  'error.TRANSFER_NOT_APPROVED': {
    en: 'A manager must approve this transfer before shipping.',
    id: 'Manajer harus menyetujui transfer ini sebelum dikirim.',
    fr: 'Un responsable doit approuver ce transfert avant l’envoi.',
  },
  'error.TRANSFER_NOT_SHIPPED': {
    en: 'This transfer is not awaiting receipt.',
    id: 'Transfer ini tidak sedang menunggu diterima.',
    fr: 'Ce transfert n’attend pas de réception.',
  },
  'error.TRANSFER_FINAL': {
    en: 'This transfer is already final.',
    id: 'Transfer ini sudah final.',
    fr: 'Ce transfert est déjà définitif.',
  },
  'error.TRANSFER_OTHER_STORE': {
    en: 'Only the source store can ship this transfer.',
    id: 'Hanya toko sumber yang dapat mengirim transfer ini.',
    fr: 'Seule la boutique source peut envoyer ce transfert.',
  },
  'error.TRANSFER_UNREQUESTED_ITEM': {
    en: 'Approval can only change requested items.',
    id: 'Persetujuan hanya dapat mengubah produk yang diminta.',
    fr: 'L’approbation ne porte que sur les articles demandés.',
  },
  'error.APPROVAL_EXCEEDS_REQUEST': {
    en: 'The approved quantity cannot exceed the requested quantity.',
    id: 'Jumlah yang disetujui tidak boleh melebihi jumlah yang diminta.',
    fr: 'La quantité approuvée ne peut pas dépasser la quantité demandée.',
  },
  'error.EMPTY_APPROVAL': {
    en: 'Approve at least one quantity above zero.',
    id: 'Setujui minimal satu jumlah di atas nol.',
    fr: 'Approuvez au moins une quantité supérieure à zéro.',
  },
  'error.EMPTY_SHIPMENT': {
    en: 'Enter at least one item actually shipped.',
    id: 'Isi minimal satu produk yang benar-benar dikirim.',
    fr: 'Saisissez au moins un article réellement envoyé.',
  },
} satisfies TextRows
