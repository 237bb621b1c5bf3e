import type { TextRows } from '../core/texts.ts'

/** What any command may answer: a value that fails its check, a row that is not there. */
export const core = {
  'error.http': {
    en: 'Server error ({status}).',
    id: 'Kesalahan server ({status}).',
    fr: 'Erreur du serveur ({status}).',
  },
  'error.network': {
    en: 'The server cannot be reached. Your operations stay saved on this device.',
    id: 'Server tidak dapat dihubungi. Operasi Anda tetap tersimpan di perangkat ini.',
    fr: 'Serveur injoignable. Vos opérations restent enregistrées sur cet appareil.',
  },
  'error.unknown': {
    en: 'Operation refused ({code}).',
    id: 'Operasi ditolak ({code}).',
    fr: 'Opération refusée ({code}).',
  },
  'error.INTERNAL_ERROR': {
    en: 'Internal server error. Your operations stay saved on this device; try again later.',
    id: 'Kesalahan internal server. Operasi Anda tetap tersimpan di perangkat ini; coba lagi nanti.',
    fr: 'Erreur interne du serveur. Vos opérations restent enregistrées sur cet appareil ; réessayez plus tard.',
  },
  'error.DUPLICATE': {
    en: 'Duplicate value: {detail}',
    id: 'Nilai ganda: {detail}',
    fr: 'Valeur en double : {detail}',
  },
  'error.NOT_AVAILABLE': {
    en: 'This is not available in this version.',
    id: 'Fitur ini belum tersedia di versi ini.',
    fr: 'Cette fonction n’est pas disponible dans cette version.',
  },
  'error.UNKNOWN_FIELD': {
    en: 'Unknown field: {detail}',
    id: 'Isian tidak dikenal: {detail}',
    fr: 'Champ inconnu : {detail}',
  },
  'error.FORBIDDEN_KEY': {
    en: 'Field not allowed: {detail}',
    id: 'Isian tidak diizinkan: {detail}',
    fr: 'Champ non autorisé : {detail}',
  },
  'error.UNKNOWN_REFERENCE': {
    en: 'Unknown reference: {detail}',
    id: 'Referensi tidak dikenal: {detail}',
    fr: 'Référence inconnue : {detail}',
  },
  'error.INVALID_TYPE': {
    en: 'Invalid value type: {detail}',
    id: 'Jenis nilai tidak valid: {detail}',
    fr: 'Type de valeur invalide : {detail}',
  },
  'error.INVALID_ENUM': {
    en: 'Value not allowed: {detail}',
    id: 'Nilai tidak diizinkan: {detail}',
    fr: 'Valeur non autorisée : {detail}',
  },
  'error.INVALID_STRING': {
    en: 'Invalid text: {detail}',
    id: 'Teks tidak valid: {detail}',
    fr: 'Texte invalide : {detail}',
  },
  'error.INVALID_ARRAY': {
    en: 'Invalid list: {detail}',
    id: 'Daftar tidak valid: {detail}',
    fr: 'Liste invalide : {detail}',
  },
  'error.INVALID_ID': {
    en: 'Invalid identifier: {detail}',
    id: 'ID tidak valid: {detail}',
    fr: 'Identifiant invalide : {detail}',
  },
  'error.INVALID_NUMBER': {
    en: 'Invalid number: {detail}',
    id: 'Angka tidak valid: {detail}',
    fr: 'Nombre invalide : {detail}',
  },
  'error.INVALID_QUANTITY': {
    en: 'Invalid quantity: {detail}',
    id: 'Jumlah tidak valid: {detail}',
    fr: 'Quantité invalide : {detail}',
  },
  'error.INVALID_MONEY': {
    en: 'Invalid amount (whole IDR amount expected): {detail}',
    id: 'Nominal tidak valid (harus IDR tanpa desimal): {detail}',
    fr: 'Montant invalide (montant entier en IDR attendu) : {detail}',
  },
  'error.INVALID_CURRENCY': {
    en: 'Invalid currency code (three capital letters expected): {detail}',
    id: 'Kode mata uang tidak valid (tiga huruf besar): {detail}',
    fr: 'Code de devise invalide (trois majuscules attendues) : {detail}',
  },
  'error.INVALID_DATE': {
    en: 'Invalid date (YYYY-MM-DD expected).',
    id: 'Tanggal tidak valid (format TTTT-BB-HH).',
    fr: 'Date invalide (AAAA-MM-JJ attendu).',
  },
  'error.INVALID_TIME': {
    en: 'Invalid time (HH:MM expected).',
    id: 'Jam tidak valid (format JJ:MM).',
    fr: 'Heure invalide (HH:MM attendu).',
  },
  'error.INVALID_DAY': { en: 'Invalid weekday.', id: 'Hari tidak valid.', fr: 'Jour de la semaine invalide.' },
  'error.INVALID_PERIOD': {
    en: 'Choose a valid period (start before end, at most 93 days).',
    id: 'Pilih periode yang valid (awal sebelum akhir, maks. 93 hari).',
    fr: 'Choisissez une période valide (début avant la fin, 93 jours au plus).',
  },
  'error.INVALID_EMAIL': {
    en: 'Invalid email address: {detail}',
    id: 'Alamat email tidak valid: {detail}',
    fr: 'Adresse e-mail invalide : {detail}',
  },
  'error.INVALID_PHONE_NUMBER': {
    en: 'Invalid phone number: digits, spaces, +, -, brackets or dots, at least 3 digits.',
    id: 'Nomor telepon tidak valid: angka, spasi, +, -, kurung atau titik, minimal 3 angka.',
    fr: 'Numéro de téléphone invalide : chiffres, espaces, +, -, parenthèses ou points, au moins 3 chiffres.',
  },
  'error.INVALID_PHONE': {
    en: 'Invalid WhatsApp number: country code then number, digits only.',
    id: 'Nomor WhatsApp tidak valid: kode negara lalu nomor, hanya angka.',
    fr: 'Numéro WhatsApp invalide : indicatif du pays puis numéro, chiffres uniquement.',
  },
  'error.BLANK_NAME': {
    en: 'The name cannot be empty or only spaces.',
    id: 'Nama tidak boleh kosong atau hanya spasi.',
    fr: 'Le nom ne peut pas être vide ni fait que d’espaces.',
  },
  'error.INVALID_SCHEMA': {
    en: 'Invalid form field: {detail}',
    id: 'Isian formulir tidak valid: {detail}',
    fr: 'Champ de formulaire invalide : {detail}',
  },
  'error.PAYLOAD_TOO_DEEP': {
    en: 'The data sent is nested too deeply.',
    id: 'Data yang dikirim bersarang terlalu dalam.',
    fr: 'Les données envoyées sont trop imbriquées.',
  },
  'error.PAYLOAD_TOO_LARGE': {
    en: 'The data sent holds too many values.',
    id: 'Data yang dikirim berisi terlalu banyak nilai.',
    fr: 'Les données envoyées contiennent trop de valeurs.',
  },
  'error.COMMAND_EXISTS': {
    en: 'This operation was already recorded.',
    id: 'Operasi ini sudah tercatat.',
    fr: 'Cette opération est déjà enregistrée.',
  },
  'error.UNKNOWN_COMMAND': {
    en: 'Unknown operation. Update the app.',
    id: 'Operasi tidak dikenal. Perbarui aplikasi.',
    fr: 'Opération inconnue. Mettez l’application à jour.',
  },
  'error.UNKNOWN_ENTITY': {
    en: 'This kind of data cannot be changed.',
    id: 'Jenis data ini tidak dapat diubah.',
    fr: 'Ce type de données ne peut pas être modifié.',
  },
  'error.DELETE_BLOCKED': {
    en: 'This record is still in use (sales, stock, tickets or documents) and cannot be deleted. Deactivate it instead.',
    id: 'Data ini masih dipakai (penjualan, stok, pesanan atau dokumen) dan tidak dapat dihapus. Nonaktifkan saja.',
    fr: 'Cette fiche sert encore (ventes, stock, tickets ou documents) et ne peut pas être supprimée. Désactivez-la.',
  },
  'error.INVALID_PHOTO': {
    en: 'Invalid photo. Take or choose an image on this device.',
    id: 'Foto tidak valid. Ambil atau pilih gambar di perangkat ini.',
    fr: 'Photo invalide. Prenez ou choisissez une image sur cet appareil.',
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
  'error.ALLERGEN_UNKNOWN': {
    en: 'Unknown allergen: {detail}',
    id: 'Alergen tidak dikenal: {detail}',
    fr: 'Allergène inconnu : {detail}',
  },
  'error.DIET_UNKNOWN': {
    en: 'Unknown diet tag, or more than one spice level.',
    id: 'Label diet tidak dikenal, atau lebih dari satu tingkat pedas.',
    fr: 'Régime inconnu, ou plus d’un niveau de piment.',
  },
  'error.UNIT_INACTIVE': {
    en: 'This unit is deactivated.',
    id: 'Satuan ini nonaktif.',
    fr: 'Cette unité est désactivée.',
  },
  'error.INVALID_UNIT_FACTOR': {
    en: 'The unit conversion must be above 0, with at most 3 decimals.',
    id: 'Konversi satuan harus di atas 0, maks. 3 desimal.',
    fr: 'La conversion de l’unité doit être supérieure à 0, avec 3 décimales au plus.',
  },
  'error.UNIT_NOT_FOR_SALE': {
    en: 'This unit is not sold at the till.',
    id: 'Satuan ini tidak dijual di kasir.',
    fr: 'Cette unité n’est pas vendue en caisse.',
  },
  'error.UNIT_NOT_FOR_PURCHASE': {
    en: 'This unit is not used for purchases.',
    id: 'Satuan ini tidak dipakai untuk pembelian.',
    fr: 'Cette unité ne sert pas aux achats.',
  },
  'error.COMPOSITE_SELF_REFERENCE': {
    en: 'An item cannot be its own ingredient.',
    id: 'Produk tidak dapat menjadi bahannya sendiri.',
    fr: 'Un article ne peut pas être son propre ingrédient.',
  },
  'error.UNKNOWN_COMPONENT': {
    en: 'Unknown or deactivated ingredient.',
    id: 'Bahan tidak dikenal atau nonaktif.',
    fr: 'Ingrédient inconnu ou désactivé.',
  },
  'error.UNKNOWN_COMPONENT_VARIANT': {
    en: 'Unknown or deactivated ingredient variant. Choose a variant of this ingredient.',
    id: 'Varian bahan tidak dikenal atau nonaktif. Pilih varian dari bahan ini.',
    fr: 'Variante d’ingrédient inconnue ou désactivée. Choisissez une variante de cet ingrédient.',
  },
  'error.MODIFIER_OPTION_TAKEN': {
    en: 'This option already belongs to another group.',
    id: 'Opsi ini sudah ada di grup lain.',
    fr: 'Cette option appartient déjà à un autre groupe.',
  },
  'error.INVALID_MODIFIER_GROUP': {
    en: 'Inconsistent group rules: check the minimum and maximum.',
    id: 'Aturan grup tidak konsisten: periksa minimum dan maksimum.',
    fr: 'Règles du groupe incohérentes : vérifiez le minimum et le maximum.',
  },
  'error.MENU_INVALID': {
    en: 'Invalid set menu: no variants, recipe, weight or free price, and no stock of its own.',
    id: 'Paket tidak valid: tanpa varian, resep, timbangan atau harga bebas, dan tanpa stok sendiri.',
    fr: 'Formule invalide : ni variantes, ni recette, ni poids, ni prix libre, ni stock propre.',
  },
  'error.PRICE_LIST_EMPTY': {
    en: 'A price list needs a rule or at least one item.',
    id: 'Daftar harga butuh aturan atau minimal satu produk.',
    fr: 'Une liste de prix demande une règle ou au moins un article.',
  },
  'error.PRICE_LIST_INVALID_ENTRY': {
    en: 'Give one of price, percent, tiers or hidden.',
    id: 'Isi salah satu: harga, persen, harga bertingkat atau disembunyikan.',
    fr: 'Indiquez soit un prix, soit un pourcentage, soit des paliers, soit masqué.',
  },
  'error.PRICE_LIST_INVALID_TIERS': {
    en: 'Tiers: larger quantities, lower prices, above zero.',
    id: 'Harga bertingkat: jumlah makin besar, harga makin rendah, di atas nol.',
    fr: 'Paliers : quantités croissantes, prix décroissants, au-dessus de zéro.',
  },
  'error.PROMOTION_TARGET_REQUIRED': {
    en: 'Choose at least one item, category or tag for this promotion.',
    id: 'Pilih minimal satu produk, kategori atau tag untuk promo ini.',
    fr: 'Choisissez au moins un article, une catégorie ou une étiquette pour cette promotion.',
  },
  'error.INVALID_SURCHARGE': {
    en: 'Cash payments cannot carry a surcharge.',
    id: 'Pembayaran tunai tidak dapat dikenai biaya tambahan.',
    fr: 'Un paiement en espèces ne peut pas porter de frais.',
  },
  'error.surchargeRegulated': {
    en: 'A surcharge to the customer is not allowed on QRIS or card (PBI 23/6/PBI/2021 art. 52). Set it to 0%.',
    id: 'Biaya tambahan ke pelanggan tidak diizinkan untuk QRIS atau kartu (PBI 23/6/PBI/2021 Pasal 52). Isi 0%.',
    fr: 'Des frais au client ne sont pas autorisés sur QRIS ou carte (PBI 23/6/PBI/2021 art. 52). Mettez 0 %.',
  },
  'error.INVALID_TAX': {
    en: 'Only an order tax applies to chosen tax classes or stores.',
    id: 'Hanya pajak pesanan yang berlaku per kelas pajak atau toko.',
    fr: 'Seule une taxe de commande vise des classes fiscales ou des boutiques.',
  },
  'error.PB1_INCLUDED': {
    en: 'An order tax is never included on its own: set the store prices to include taxes instead.',
    id: 'Pajak pesanan tidak dapat termasuk harga sendirian: atur harga toko agar termasuk pajak.',
    fr: 'Une taxe de commande n’est jamais incluse à elle seule : passez plutôt les prix de la boutique en TTC.',
  },
  'error.TAX_CLASS_UNKNOWN': {
    en: 'Unknown tax class.',
    id: 'Kelas pajak tidak dikenal.',
    fr: 'Classe fiscale inconnue.',
  },
  'error.INVALID_CASH_ROUNDING': {
    en: 'Rounding: pick none, 100, 500 or 1,000.',
    id: 'Pembulatan: pilih tidak ada, 100, 500 atau 1.000.',
    fr: 'Arrondi : choisissez aucun, 100, 500 ou 1 000.',
  },
  'error.INVALID_PAPER_WIDTH': {
    en: 'Paper width must be 58 or 80 mm.',
    id: 'Lebar kertas harus 58 atau 80 mm.',
    fr: 'La largeur du papier doit être de 58 ou 80 mm.',
  },
  'error.AVAILABILITY_WINDOW_INVALID': {
    en: 'Invalid sale times: at most 4 time slots.',
    id: 'Jam jual tidak valid: maks. 4 rentang waktu.',
    fr: 'Horaires de vente invalides : 4 plages au plus.',
  },
  'error.FAVORITES_TOO_MANY': {
    en: 'A shop holds at most 40 favourites.',
    id: 'Satu toko maks. 40 favorit.',
    fr: 'Une boutique garde 40 favoris au plus.',
  },
  'error.UNKNOWN_FAVORITE': {
    en: 'Invalid favourite: an item or variant is unknown or listed twice.',
    id: 'Favorit tidak valid: produk atau varian tidak dikenal atau tercantum dua kali.',
    fr: 'Favori invalide : un article ou une variante est inconnu ou cité deux fois.',
  },
  'error.ORDER_TYPE_IN_USE': {
    en: 'This order type is in use: switch it off instead of deleting it.',
    id: 'Jenis pesanan ini sedang dipakai: nonaktifkan, jangan dihapus.',
    fr: 'Ce type de commande sert déjà : désactivez-le au lieu de le supprimer.',
  },
  'error.CATALOG_VERSION_UNKNOWN': {
    en: 'The server does not know this sale’s catalog version. Sync the till.',
    id: 'Server tidak mengenal versi katalog penjualan ini. Sinkronkan kasir.',
    fr: 'Le serveur ne connaît pas la version du catalogue de cette vente. Synchronisez la caisse.',
  },
  'error.CATALOG_VERSION_REQUIRED': {
    en: 'This sale does not name its catalog version. Update the app.',
    id: 'Penjualan ini tidak menyebut versi katalognya. Perbarui aplikasi.',
    fr: 'Cette vente n’indique pas sa version du catalogue. Mettez l’application à jour.',
  },
  'error.PAYMENT_ATTEMPT_CONFLICT': {
    en: 'This payment reference was already used for another amount.',
    id: 'Referensi pembayaran ini sudah dipakai untuk nominal lain.',
    fr: 'Cette référence de paiement a déjà servi pour un autre montant.',
  },
  'error.PAYMENT_ATTEMPT_MISMATCH': {
    en: 'This payment does not match the sale (amount, method or ticket).',
    id: 'Pembayaran ini tidak cocok dengan penjualan (nominal, metode atau pesanan).',
    fr: 'Ce paiement ne correspond pas à la vente (montant, mode ou ticket).',
  },
  'error.PAYMENT_NOT_CONFIRMED': {
    en: 'The payment is not confirmed by the provider yet.',
    id: 'Pembayaran belum dikonfirmasi oleh penyedia.',
    fr: 'Le paiement n’est pas encore confirmé par le prestataire.',
  },
  'error.PAYMENT_ALREADY_ALLOCATED': {
    en: 'This payment is already used by another sale.',
    id: 'Pembayaran ini sudah dipakai penjualan lain.',
    fr: 'Ce paiement sert déjà à une autre vente.',
  },
  'error.PAYMENT_TICKET_CHANGED': {
    en: 'The ticket changed after the payment was requested: the money must be reconciled.',
    id: 'Pesanan berubah setelah pembayaran diminta: uangnya harus dicocokkan.',
    fr: 'Le ticket a changé après la demande de paiement : l’argent est à rapprocher.',
  },
  'error.PAYMENT_PROVIDER_UNAVAILABLE': {
    en: 'The payment provider is not connected on this server.',
    id: 'Penyedia pembayaran tidak terhubung di server ini.',
    fr: 'Le prestataire de paiement n’est pas connecté sur ce serveur.',
  },
  'error.PSP_ACCOUNT_INVALID': {
    en: 'Provider account incomplete or invalid.',
    id: 'Akun penyedia tidak lengkap atau tidak valid.',
    fr: 'Compte prestataire incomplet ou invalide.',
  },
  'error.PSP_PROVIDER_UNKNOWN': {
    en: 'Unknown payment provider.',
    id: 'Penyedia pembayaran tidak dikenal.',
    fr: 'Prestataire de paiement inconnu.',
  },
  'error.PSP_REFUND_REFUSED': {
    en: 'The payment provider refused the refund: refund by another method.',
    id: 'Penyedia pembayaran menolak refund: kembalikan dengan metode lain.',
    fr: 'Le prestataire de paiement a refusé le remboursement : remboursez par un autre mode.',
  },
  'error.PSP_KEY_MISSING': {
    en: 'This server cannot store payment secrets (instance key missing).',
    id: 'Server ini tidak dapat menyimpan rahasia pembayaran (kunci instans tidak ada).',
    fr: 'Ce serveur ne peut pas conserver les secrets de paiement (clé de l’instance absente).',
  },
  'error.PSP_SIGNATURE_INVALID': {
    en: 'Invalid provider signature.',
    id: 'Tanda tangan penyedia tidak valid.',
    fr: 'Signature du prestataire invalide.',
  },
  'error.LAST_STATION': {
    en: 'At least one active preparation station must remain.',
    id: 'Minimal satu stasiun persiapan harus tetap aktif.',
    fr: 'Il doit rester au moins un poste de préparation actif.',
  },
  'error.INVALID_APPROVAL': { en: 'Invalid approval.', id: 'Persetujuan tidak valid.', fr: 'Approbation invalide.' },
  'error.INVALID_STORE_ROLE': {
    en: 'Invalid role per shop: pick an active role other than owner.',
    id: 'Peran per toko tidak valid: pilih peran aktif selain pemilik.',
    fr: 'Rôle par boutique invalide : choisissez un rôle actif autre que propriétaire.',
  },
  'error.OWNER_EXISTS': {
    en: 'This workspace already has an owner. Sign in.',
    id: 'Ruang kerja ini sudah punya pemilik. Masuk dengan akun Anda.',
    fr: 'Cet espace a déjà un propriétaire. Connectez-vous.',
  },
  'error.PIN_HASH_REQUIRED': {
    en: 'The PIN must be hashed before saving. Update the app.',
    id: 'PIN harus di-hash sebelum disimpan. Perbarui aplikasi.',
    fr: 'Le code PIN doit être haché avant l’enregistrement. Mettez l’application à jour.',
  },
  'error.INVALID_PIN_HASH': {
    en: 'The PIN could not be protected. Update the app, then set it again.',
    id: 'PIN tidak dapat dilindungi. Perbarui aplikasi, lalu atur lagi PIN-nya.',
    fr: 'Le code PIN n’a pas pu être protégé. Mettez l’application à jour, puis définissez-le à nouveau.',
  },
  'error.INVALID_PIN_SALT': {
    en: 'The PIN could not be protected. Update the app, then set it again.',
    id: 'PIN tidak dapat dilindungi. Perbarui aplikasi, lalu atur lagi PIN-nya.',
    fr: 'Le code PIN n’a pas pu être protégé. Mettez l’application à jour, puis définissez-le à nouveau.',
  },
  'error.STAFF_GRANT_EXPIRED': {
    en: 'Your authorisation expired. Sign in online with your PIN.',
    id: 'Otorisasi Anda sudah kedaluwarsa. Masuk secara online dengan PIN Anda.',
    fr: 'Votre autorisation a expiré. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_GRANT_INVALID': {
    en: 'Your authorisation is not valid. Sign in online with your PIN.',
    id: 'Otorisasi Anda tidak valid. Masuk secara online dengan PIN Anda.',
    fr: 'Votre autorisation est invalide. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_GRANT_REQUIRED': {
    en: 'This operation needs your authorisation. Sign in online with your PIN.',
    id: 'Operasi ini butuh otorisasi Anda. Masuk secara online dengan PIN Anda.',
    fr: 'Cette opération demande votre autorisation. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_ACCESS_CHANGED': {
    en: 'Your access changed. Sign in online with your PIN.',
    id: 'Akses Anda berubah. Masuk secara online dengan PIN Anda.',
    fr: 'Votre accès a changé. Connectez-vous en ligne avec votre code PIN.',
  },
  'error.STAFF_ACTOR_MISMATCH': {
    en: 'This operation was signed by another staff member. Sign in again with your PIN.',
    id: 'Operasi ini ditandatangani karyawan lain. Masuk lagi dengan PIN Anda.',
    fr: 'Cette opération est signée par un autre membre de l’équipe. Reconnectez-vous avec votre code PIN.',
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
    id: 'Versi aplikasi ini sudah usang untuk server ini: perbarui. Operasi tetap tersimpan di kasir.',
    fr: 'Cette application est trop ancienne pour ce serveur : mettez-la à jour. Les opérations restent sur la caisse.',
  },
  'error.CAPACITY_REACHED': {
    en: 'Tobrena is full right now. Try again later: the team has been alerted.',
    id: 'Tobrena sedang penuh. Coba lagi nanti: tim sudah diberi tahu.',
    fr: 'Tobrena est plein pour le moment. Réessayez plus tard : l’équipe est prévenue.',
  },
  'error.insufficientStockDetail': {
    en: 'Not enough stock for “{item}”: {stock} in stock, {needed} requested. Adjust the stock or allow negative stock in Settings.',
    id: 'Stok “{item}” tidak cukup: tersedia {stock}, diminta {needed}. Sesuaikan stok atau izinkan stok minus di Pengaturan.',
    fr: 'Stock insuffisant pour « {item} » : {stock} en stock, {needed} demandés. Ajustez le stock ou autorisez le stock négatif dans les Réglages.',
  },
  'error.INVALID_STOCK': {
    en: 'Invalid stock: {detail}',
    id: 'Stok tidak valid: {detail}',
    fr: 'Stock invalide : {detail}',
  },
  'error.REPLENISH_SAME_STORE': {
    en: 'A shop cannot restock from itself.',
    id: 'Toko tidak dapat restok dari dirinya sendiri.',
    fr: 'Une boutique ne peut pas se réassortir chez elle-même.',
  },
  'error.PRODUCTION_INPUT_IS_RECIPE': {
    en: 'An item used here is a recipe: list its ingredients instead.',
    id: 'Salah satu bahan di sini adalah resep: cantumkan bahan-bahannya.',
    fr: 'Un article utilisé ici est une recette : indiquez plutôt ses ingrédients.',
  },
  'error.PRODUCTION_OUTPUT_IS_RECIPE': {
    en: 'A recipe cannot be produced: choose an item with its own stock.',
    id: 'Resep tidak dapat diproduksi: pilih produk yang punya stok sendiri.',
    fr: 'Une recette ne se produit pas : choisissez un article qui a son propre stock.',
  },
  'error.UNKNOWN_POLICY': {
    en: 'Deposit policy not found.',
    id: 'Aturan uang muka tidak ditemukan.',
    fr: 'Règle d’acompte introuvable.',
  },
  'error.OFFLINE_LIMIT_EXCEEDED': {
    en: 'Offline, a bearer card pays at most its limit per receipt. Reconnect first.',
    id: 'Saat offline, kartu tanpa nama hanya membayar sampai batasnya per struk. Sambungkan dulu.',
    fr: 'Hors ligne, une carte au porteur paie au plus sa limite par reçu. Reconnectez-vous d’abord.',
  },
  'error.INVALID_TIMEZONE': {
    en: 'Invalid report time zone.',
    id: 'Zona waktu laporan tidak valid.',
    fr: 'Fuseau horaire du rapport invalide.',
  },
  'error.HISTORY_REWRITE_FORBIDDEN': {
    en: 'Recorded history cannot be rewritten: record a correction instead.',
    id: 'Riwayat yang tercatat tidak dapat ditulis ulang: catat koreksi saja.',
    fr: 'L’historique enregistré ne peut pas être réécrit : enregistrez plutôt une correction.',
  },
  'error.AUDITOR_INVALID': {
    en: 'Invalid tax office access: name, outlets or expiry date (12 months at most).',
    id: 'Akses Bapenda tidak valid: nama, outlet atau tanggal kedaluwarsa (maks. 12 bulan).',
    fr: 'Accès Bapenda invalide : nom, établissements ou date d’expiration (12 mois au plus).',
  },
  'error.AUDITOR_NOT_FOUND': {
    en: 'Tax office access not found.',
    id: 'Akses Bapenda tidak ditemukan.',
    fr: 'Accès Bapenda introuvable.',
  },
  'error.AUDITOR_SCOPE': {
    en: 'This tax office access does not cover this outlet.',
    id: 'Akses Bapenda ini tidak mencakup outlet ini.',
    fr: 'Cet accès Bapenda ne couvre pas cet établissement.',
  },
  'error.AUDITOR_TOKEN_INVALID': {
    en: 'Invalid tax office access. Check that the token is complete, from its first letters on.',
    id: 'Akses Bapenda tidak valid. Pastikan token lengkap sejak huruf pertamanya.',
    fr: 'Accès Bapenda invalide. Vérifiez que le jeton est complet, dès ses premières lettres.',
  },
  'error.AUDITOR_TOKEN_REVOKED': {
    en: 'This tax office access was revoked.',
    id: 'Akses Bapenda ini sudah dicabut.',
    fr: 'Cet accès Bapenda a été révoqué.',
  },
  'error.AUDITOR_TOKEN_EXPIRED': {
    en: 'This tax office access has expired.',
    id: 'Akses Bapenda ini sudah kedaluwarsa.',
    fr: 'Cet accès Bapenda a expiré.',
  },
  'error.IMPORT_JOB_SENT': {
    en: 'This import was already sent.',
    id: 'Impor ini sudah dikirim.',
    fr: 'Cet import a déjà été envoyé.',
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
  'error.REPRINT_EXISTS': {
    en: 'This reprint is already recorded.',
    id: 'Cetak ulang ini sudah tercatat.',
    fr: 'Cette réimpression est déjà enregistrée.',
  },
  'error.RECEIPT_NOT_FOUND': {
    en: 'Receipt not found on the server.',
    id: 'Struk tidak ditemukan di server.',
    fr: 'Reçu introuvable sur le serveur.',
  },
  'error.RECEIPT_SALE_NOT_FOUND': {
    en: 'The server does not have this sale yet. Sync the till, then send the receipt again.',
    id: 'Server belum punya penjualan ini. Sinkronkan kasir, lalu kirim lagi struknya.',
    fr: 'Le serveur n’a pas encore cette vente. Synchronisez la caisse, puis renvoyez le reçu.',
  },
  'error.RECEIPT_INVALID_EMAIL': {
    en: 'Invalid e-mail address. Check it and send the receipt again.',
    id: 'Alamat email tidak valid. Periksa lalu kirim lagi struknya.',
    fr: 'Adresse e-mail invalide. Vérifiez-la et renvoyez le reçu.',
  },
  'error.RECEIPT_INVALID_SALE': {
    en: 'This sale cannot be sent as a receipt.',
    id: 'Penjualan ini tidak dapat dikirim sebagai struk.',
    fr: 'Cette vente ne peut pas être envoyée comme reçu.',
  },
  'error.RECEIPT_INVALID_REQUEST': {
    en: 'Invalid receipt request. Update the app.',
    id: 'Permintaan struk tidak valid. Perbarui aplikasi.',
    fr: 'Demande de reçu invalide. Mettez l’application à jour.',
  },
  'error.RECEIPT_INVALID_ID': {
    en: 'Invalid receipt reference.',
    id: 'Referensi struk tidak valid.',
    fr: 'Référence de reçu invalide.',
  },
  'error.RECEIPT_INVALID_LIMIT': {
    en: 'Too many receipts asked for at once.',
    id: 'Terlalu banyak struk diminta sekaligus.',
    fr: 'Trop de reçus demandés à la fois.',
  },
  'error.RECEIPT_REQUEST_CONFLICT': {
    en: 'This receipt was already sent with other content. Send it again.',
    id: 'Struk ini sudah dikirim dengan isi lain. Kirim lagi.',
    fr: 'Ce reçu a déjà été envoyé avec un autre contenu. Renvoyez-le.',
  },
  'error.RECEIPT_DELIVERY_UNKNOWN': {
    en: 'It is not known whether this receipt arrived. Ask the customer before sending it again.',
    id: 'Belum diketahui apakah struk ini sampai. Tanyakan ke pelanggan sebelum mengirim lagi.',
    fr: 'On ne sait pas si ce reçu est arrivé. Demandez au client avant de le renvoyer.',
  },
  'error.RECEIPT_RETRY_STATUS': {
    en: 'Only a receipt that failed to send can be sent again.',
    id: 'Hanya struk yang gagal terkirim yang dapat dikirim lagi.',
    fr: 'Seul un reçu dont l’envoi a échoué peut être renvoyé.',
  },
  'error.RECEIPT_TOO_LARGE': {
    en: 'This receipt is too large to send by e-mail.',
    id: 'Struk ini terlalu besar untuk dikirim lewat email.',
    fr: 'Ce reçu est trop volumineux pour un e-mail.',
  },
  'error.RECEIPT_WORKER_CLOSED': {
    en: 'Receipts cannot be sent right now. Try again later.',
    id: 'Struk tidak dapat dikirim saat ini. Coba lagi nanti.',
    fr: 'L’envoi des reçus est arrêté pour le moment. Réessayez plus tard.',
  },
  'error.INVALID_COMMAND': {
    en: 'Invalid operation. Update the app.',
    id: 'Operasi tidak valid. Perbarui aplikasi.',
    fr: 'Opération invalide. Mettez l’application à jour.',
  },
  'error.CARRIED_GRANT_INVALID': {
    en: 'The authorisation of this operation is not valid. Send it from its own till.',
    id: 'Otorisasi operasi ini tidak valid. Kirim dari kasirnya sendiri.',
    fr: 'L’autorisation de cette opération est invalide. Envoyez-la depuis sa propre caisse.',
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
  'error.INVALID_COMMANDS': {
    en: 'Invalid list of operations. Update the app.',
    id: 'Daftar operasi tidak valid. Perbarui aplikasi.',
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
    id: 'Kunci API ini tidak mengizinkan operasi ini.',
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
