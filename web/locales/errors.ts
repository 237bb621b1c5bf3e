import type { TextRows } from '../../shared/core/texts.ts'

/** What the user reads when something is refused: one text per error code. */
export const errors = {
  // What a failure shows when no code says more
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
  'error.COMMAND_REJECTED': {
    en: 'The server rejected this operation.',
    id: 'Server menolak operasi ini.',
    fr: 'Le serveur a refusé cette opération.',
  },
  'error.INTERNAL_ERROR': {
    en: 'Internal server error. Your operations stay saved on this device; try again later.',
    id: 'Kesalahan internal server. Operasi Anda tetap tersimpan di perangkat ini; coba lagi nanti.',
    fr: 'Erreur interne du serveur. Vos opérations restent enregistrées sur cet appareil ; réessayez plus tard.',
  },

  // A value that fails its check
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
  'error.REQUIRED_FIELD': {
    en: 'Required field missing: {detail}',
    id: 'Isian wajib belum diisi: {detail}',
    fr: 'Champ obligatoire manquant : {detail}',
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
  'error.INVALID_FIELD': {
    en: 'A value entered is not valid.',
    id: 'Ada isian yang tidak valid.',
    fr: 'Une valeur saisie est invalide.',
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
  'error.INVALID_INTEGER': {
    en: 'Enter a whole number.',
    id: 'Isi bilangan bulat.',
    fr: 'Saisissez un nombre entier.',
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
  'error.INVALID_NAME': { en: 'Enter a name.', id: 'Isi nama.', fr: 'Saisissez un nom.' },
  'error.BLANK_NAME': {
    en: 'The name cannot be empty or only spaces.',
    id: 'Nama tidak boleh kosong atau hanya spasi.',
    fr: 'Le nom ne peut pas être vide ni fait que d’espaces.',
  },
  'error.INVALID_BODY': {
    en: 'The data sent is incomplete. Update the app.',
    id: 'Data yang dikirim tidak lengkap. Perbarui aplikasi.',
    fr: 'Les données envoyées sont incomplètes. Mettez l’application à jour.',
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

  // Operations and records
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
  'error.SERVER_COMMAND': {
    en: 'This operation is run by the server only.',
    id: 'Operasi ini hanya dijalankan oleh server.',
    fr: 'Seul le serveur exécute cette opération.',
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
  'error.UNKNOWN_STORE': {
    en: 'Unknown or inactive store.',
    id: 'Toko tidak dikenal atau nonaktif.',
    fr: 'Boutique inconnue ou inactive.',
  },
  'error.STORE_INACTIVE': {
    en: 'This store is deactivated.',
    id: 'Toko ini nonaktif.',
    fr: 'Cette boutique est désactivée.',
  },
  'error.REASON_REQUIRED': { en: 'A reason is required.', id: 'Alasan wajib diisi.', fr: 'Un motif est obligatoire.' },
  'error.INVALID_REASON': {
    en: 'This reason is not valid here. Choose one from the list.',
    id: 'Alasan ini tidak berlaku di sini. Pilih dari daftar.',
    fr: 'Ce motif n’est pas valable ici. Choisissez-en un dans la liste.',
  },
  'error.INVALID_PHOTO': {
    en: 'Invalid photo. Take or choose an image on this device.',
    id: 'Foto tidak valid. Ambil atau pilih gambar di perangkat ini.',
    fr: 'Photo invalide. Prenez ou choisissez une image sur cet appareil.',
  },
  'error.PHOTO_REQUIRED': {
    en: 'Take at least one proof photo.',
    id: 'Ambil minimal satu foto bukti.',
    fr: 'Prenez au moins une photo de preuve.',
  },

  // Plugins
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

  // Items, variants and units
  'error.UNKNOWN_ITEM': {
    en: 'Item not found or unavailable.',
    id: 'Produk tidak ditemukan atau tidak tersedia.',
    fr: 'Article introuvable ou indisponible.',
  },
  'error.ITEM_INACTIVE': {
    en: 'This item is deactivated: remove it from the ticket.',
    id: 'Produk ini nonaktif: hapus dari pesanan.',
    fr: 'Cet article est désactivé : retirez-le du ticket.',
  },
  'error.ITEM_NOT_IN_STORE': {
    en: 'This item is not sold in this store.',
    id: 'Produk ini tidak dijual di toko ini.',
    fr: 'Cet article n’est pas vendu dans cette boutique.',
  },
  'error.INVALID_ITEM': {
    en: 'An item with a free price cannot have variants.',
    id: 'Produk dengan harga bebas tidak dapat punya varian.',
    fr: 'Un article à prix libre ne peut pas avoir de variantes.',
  },
  'error.UNKNOWN_VARIANT': {
    en: 'Variant not found. Choose a variant of this item.',
    id: 'Varian tidak ditemukan. Pilih varian dari produk ini.',
    fr: 'Variante introuvable. Choisissez une variante de cet article.',
  },
  'error.VARIANT_REQUIRED': {
    en: 'Choose a variant: this item tracks stock per variant.',
    id: 'Pilih varian: stok produk ini dicatat per varian.',
    fr: 'Choisissez une variante : le stock de cet article est suivi par variante.',
  },
  'error.VARIANT_INACTIVE': {
    en: 'This variant is deactivated. Choose another one.',
    id: 'Varian ini nonaktif. Pilih varian lain.',
    fr: 'Cette variante est désactivée. Choisissez-en une autre.',
  },
  'error.VARIANT_HAS_STOCK': {
    en: 'This variant still has stock: bring it to 0 in every store before removing it.',
    id: 'Varian ini masih punya stok: jadikan 0 di semua toko sebelum menghapusnya.',
    fr: 'Cette variante a encore du stock : ramenez-le à 0 dans chaque boutique avant de la retirer.',
  },
  'error.VARIANT_IN_RECEIPTS': {
    en: 'This variant was used as an ingredient on past receipts: deactivate it instead of removing it.',
    id: 'Varian ini pernah dipakai sebagai bahan di struk lama: nonaktifkan, jangan dihapus.',
    fr: 'Cette variante a servi d’ingrédient sur d’anciens reçus : désactivez-la au lieu de la retirer.',
  },
  'error.UNKNOWN_CATEGORY': { en: 'Unknown category.', id: 'Kategori tidak dikenal.', fr: 'Catégorie inconnue.' },
  'error.DIET_UNKNOWN': {
    en: 'Unknown diet tag, or more than one spice level.',
    id: 'Label diet tidak dikenal, atau lebih dari satu tingkat pedas.',
    fr: 'Régime inconnu, ou plus d’un niveau de piment.',
  },
  'error.UNKNOWN_UNIT': {
    en: 'This unit does not exist for this item.',
    id: 'Satuan ini tidak ada untuk produk ini.',
    fr: 'Cette unité n’existe pas pour cet article.',
  },
  'error.UNIT_INACTIVE': {
    en: 'This unit is deactivated.',
    id: 'Satuan ini nonaktif.',
    fr: 'Cette unité est désactivée.',
  },
  'error.UNIT_IN_USE': {
    en: 'This unit has already been used: deactivate it instead of deleting it.',
    id: 'Satuan ini sudah pernah dipakai: nonaktifkan, jangan dihapus.',
    fr: 'Cette unité a déjà servi : désactivez-la au lieu de la supprimer.',
  },
  'error.UNIT_FACTOR_LOCKED': {
    en: 'This unit has already been used: its conversion can no longer change. Create a new unit.',
    id: 'Satuan ini sudah pernah dipakai: konversinya tidak dapat diubah lagi. Buat satuan baru.',
    fr: 'Cette unité a déjà servi : sa conversion ne peut plus changer. Créez une nouvelle unité.',
  },
  'error.INVALID_UNIT_FACTOR': {
    en: 'The unit conversion must be above 0, with at most 3 decimals.',
    id: 'Konversi satuan harus di atas 0, maks. 3 desimal.',
    fr: 'La conversion de l’unité doit être supérieure à 0, avec 3 décimales au plus.',
  },
  'error.UNIT_PRECISION': {
    en: 'This quantity in this unit does not give a valid stock quantity.',
    id: 'Jumlah dalam satuan ini tidak menghasilkan jumlah stok yang valid.',
    fr: 'Cette quantité dans cette unité ne donne pas une quantité de stock valide.',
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
  'error.BASE_UNIT_LOCKED': {
    en: 'Bring the stock to 0 in every store before changing the base unit.',
    id: 'Jadikan stok 0 di semua toko sebelum mengganti satuan dasar.',
    fr: 'Ramenez le stock à 0 dans chaque boutique avant de changer l’unité de base.',
  },
  'error.BARCODE_EXISTS': {
    en: 'This item already has a barcode: {detail}',
    id: 'Produk ini sudah punya barcode: {detail}',
    fr: 'Cet article a déjà un code-barres : {detail}',
  },
  'error.BARCODE_TAKEN': {
    en: 'Barcode already used in the catalog: {detail}. Generate again to get a new code.',
    id: 'Barcode sudah dipakai di katalog: {detail}. Buat ulang untuk mendapat kode baru.',
    fr: 'Code-barres déjà utilisé dans le catalogue : {detail}. Générez à nouveau pour obtenir un autre code.',
  },
  'error.BARCODE_RANGE_FULL': {
    en: 'No internal barcode left: {detail}',
    id: 'Barcode internal sudah habis: {detail}',
    fr: 'Plus aucun code-barres interne disponible : {detail}',
  },
  'error.INVALID_BARCODE': {
    en: 'Invalid barcode: {detail}',
    id: 'Barcode tidak valid: {detail}',
    fr: 'Code-barres invalide : {detail}',
  },

  // Recipes
  'error.COMPOSITE_FINISHED_STOCK': {
    en: 'This item still has stock: bring it to 0 before giving it a recipe.',
    id: 'Produk ini masih punya stok: jadikan 0 sebelum memakai resep.',
    fr: 'Cet article a encore du stock : ramenez-le à 0 avant de lui donner une recette.',
  },
  'error.COMPOSITE_NESTING_UNSUPPORTED': {
    en: 'A recipe cannot contain another recipe.',
    id: 'Resep tidak dapat berisi resep lain.',
    fr: 'Une recette ne peut pas contenir une autre recette.',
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
  'error.COMPONENT_UNAVAILABLE': {
    en: 'An ingredient of this item is no longer available. Check its recipe.',
    id: 'Salah satu bahan produk ini tidak tersedia lagi. Periksa resepnya.',
    fr: 'Un ingrédient de cet article n’est plus disponible. Vérifiez sa recette.',
  },
  'error.COMPONENT_QUANTITY_TOO_SMALL': {
    en: 'This quantity uses less than 0.001 of an ingredient. Raise the quantity.',
    id: 'Jumlah ini memakai kurang dari 0,001 bahan. Tambah jumlahnya.',
    fr: 'Cette quantité consomme moins de 0,001 d’un ingrédient. Augmentez la quantité.',
  },

  // Add-ons and set menus
  'error.UNKNOWN_MODIFIER': {
    en: 'This add-on does not belong to this item.',
    id: 'Tambahan ini bukan milik produk ini.',
    fr: 'Ce supplément n’appartient pas à cet article.',
  },
  'error.MODIFIER_REQUIRED': {
    en: 'Choose the required options of this item.',
    id: 'Pilih opsi wajib produk ini.',
    fr: 'Choisissez les options obligatoires de cet article.',
  },
  'error.MODIFIER_LIMIT': {
    en: 'Too many options chosen in one group.',
    id: 'Terlalu banyak opsi dipilih dalam satu grup.',
    fr: 'Trop d’options choisies dans un même groupe.',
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
  'error.MENU_NESTED': {
    en: 'A set menu cannot hold a set menu.',
    id: 'Paket tidak dapat berisi paket lain.',
    fr: 'Une formule ne peut pas contenir une formule.',
  },
  'error.CHOICES_ON_NON_MENU': {
    en: 'This item is not a set menu.',
    id: 'Produk ini bukan paket.',
    fr: 'Cet article n’est pas une formule.',
  },
  'error.UNKNOWN_MENU_STEP': {
    en: 'Unknown set-menu step. Reload the catalogue.',
    id: 'Langkah paket tidak dikenal. Muat ulang katalog.',
    fr: 'Étape de formule inconnue. Rechargez le catalogue.',
  },
  'error.MENU_CHOICE_NOT_ALLOWED': {
    en: 'This choice is not offered in the set menu.',
    id: 'Pilihan ini tidak ada di paket.',
    fr: 'Ce choix n’est pas proposé dans la formule.',
  },
  'error.MENU_CHOICE_UNAVAILABLE': {
    en: 'A set-menu choice is unavailable here. Pick another one.',
    id: 'Salah satu pilihan paket tidak tersedia di sini. Pilih yang lain.',
    fr: 'Un choix de la formule est indisponible ici. Prenez-en un autre.',
  },
  'error.MENU_STEP_MIN': {
    en: 'The set menu is incomplete: choose in every step.',
    id: 'Paket belum lengkap: pilih di setiap langkah.',
    fr: 'La formule est incomplète : choisissez à chaque étape.',
  },
  'error.MENU_STEP_MAX': {
    en: 'Too many choices in a set-menu step.',
    id: 'Terlalu banyak pilihan dalam satu langkah paket.',
    fr: 'Trop de choix dans une étape de la formule.',
  },

  // Prices, price lists and promotions
  'error.PRICE_LOCKED': {
    en: 'This item has a fixed price: it cannot be entered at sale.',
    id: 'Harga produk ini tetap: tidak dapat diisi saat penjualan.',
    fr: 'Cet article a un prix fixe : il ne se saisit pas à la vente.',
  },
  'error.PRICE_NOT_NEGOTIABLE': {
    en: 'This item’s price cannot be negotiated.',
    id: 'Harga produk ini tidak dapat ditawar.',
    fr: 'Le prix de cet article n’est pas négociable.',
  },
  'error.PRICE_ABOVE_LIST': {
    en: 'A negotiated price cannot be above the price.',
    id: 'Harga tawar tidak boleh di atas harga jual.',
    fr: 'Un prix négocié ne peut pas dépasser le prix.',
  },
  'error.PRICE_BELOW_FLOOR': {
    en: 'Negotiated price below the floor. Ask a manager for a discount.',
    id: 'Harga tawar di bawah batas. Minta diskon ke manajer.',
    fr: 'Prix négocié sous le plancher. Demandez une remise à un responsable.',
  },
  'error.PRICED_AT_OUT_OF_RANGE': {
    en: 'The payment screen stayed open too long: reopen it to refresh the prices.',
    id: 'Layar pembayaran terbuka terlalu lama: buka lagi untuk memperbarui harga.',
    fr: 'L’écran de paiement est resté ouvert trop longtemps : rouvrez-le pour actualiser les prix.',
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
  'error.ITEM_HIDDEN_FOR_PRICE_LIST': {
    en: 'This item is not sold with the price list in use.',
    id: 'Produk ini tidak dijual dengan daftar harga yang dipakai.',
    fr: 'Cet article n’est pas vendu avec la liste de prix en cours.',
  },
  'error.UNKNOWN_CUSTOMER_GROUP': {
    en: 'Unknown customer group.',
    id: 'Grup pelanggan tidak dikenal.',
    fr: 'Groupe de clients inconnu.',
  },
  'error.CUSTOMER_REQUIRED_FOR_PRICE_GROUP': {
    en: 'A group price needs a customer.',
    id: 'Harga grup butuh pelanggan.',
    fr: 'Un prix de groupe demande un client.',
  },
  'error.PROMOTION_TARGET_REQUIRED': {
    en: 'Choose at least one item, category or tag for this promotion.',
    id: 'Pilih minimal satu produk, kategori atau tag untuk promo ini.',
    fr: 'Choisissez au moins un article, une catégorie ou une étiquette pour cette promotion.',
  },
  'error.UNKNOWN_DISCOUNT': {
    en: 'Unknown or deactivated discount.',
    id: 'Diskon tidak dikenal atau nonaktif.',
    fr: 'Remise inconnue ou désactivée.',
  },
  'error.INVALID_DISCOUNT': {
    en: 'Invalid discount: {detail}',
    id: 'Diskon tidak valid: {detail}',
    fr: 'Remise invalide : {detail}',
  },
  'error.DISCOUNT_EXCEEDS_AMOUNT': {
    en: 'The discount is larger than the amount it applies to.',
    id: 'Diskon melebihi nominal yang didiskon.',
    fr: 'La remise dépasse le montant auquel elle s’applique.',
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

  // Taxes and store settings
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
  'error.TAX_MIX_UNSUPPORTED': {
    en: 'This store’s prices include service and taxes: an item tax or a fee cannot be added on top.',
    id: 'Harga toko ini sudah termasuk layanan dan pajak: pajak produk atau biaya lain tidak dapat ditambahkan.',
    fr: 'Les prix de cette boutique incluent service et taxes : une taxe d’article ou des frais ne peuvent pas s’y ajouter.',
  },
  'error.TAX_ORDER_EXEMPTION_FORBIDDEN': {
    en: 'A regional tax (PBJT) is never exempted by an order type: every line keeps the tax of its class.',
    id: 'Pajak daerah (PBJT) tidak pernah dibebaskan oleh jenis pesanan: setiap baris tetap kena pajak kelasnya.',
    fr: 'Une taxe régionale (PBJT) n’est jamais exonérée par un type de commande : chaque ligne garde la taxe de sa classe.',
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
  'error.AVAILABILITY_INVALID_UNTIL': {
    en: 'Choose an end for the pause within the next 7 days.',
    id: 'Pilih akhir jeda dalam 7 hari ke depan.',
    fr: 'Choisissez une fin de pause dans les 7 prochains jours.',
  },
  'error.AVAILABILITY_WINDOW_INVALID': {
    en: 'Invalid sale times: at most 4 time slots.',
    id: 'Jam jual tidak valid: maks. 4 rentang waktu.',
    fr: 'Horaires de vente invalides : 4 plages au plus.',
  },
  'error.PORTIONS_INVALID': {
    en: 'Portions left must be a whole number (0 = sold out, empty = unlimited).',
    id: 'Sisa porsi harus bilangan bulat (0 = habis, kosong = tanpa batas).',
    fr: 'Les portions restantes doivent être un nombre entier (0 = épuisé, vide = illimité).',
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

  // Order types
  'error.UNKNOWN_ORDER_TYPE': {
    en: 'Unknown order type.',
    id: 'Jenis pesanan tidak dikenal.',
    fr: 'Type de commande inconnu.',
  },
  'error.ORDER_TYPE_INACTIVE': {
    en: 'This order type is switched off.',
    id: 'Jenis pesanan ini nonaktif.',
    fr: 'Ce type de commande est désactivé.',
  },
  'error.ORDER_TYPE_IN_USE': {
    en: 'This order type is in use: switch it off instead of deleting it.',
    id: 'Jenis pesanan ini sedang dipakai: nonaktifkan, jangan dihapus.',
    fr: 'Ce type de commande sert déjà : désactivez-le au lieu de le supprimer.',
  },
  'error.ORDER_TYPE_STORE_MISMATCH': {
    en: 'This order type is not offered in this shop.',
    id: 'Jenis pesanan ini tidak tersedia di toko ini.',
    fr: 'Ce type de commande n’est pas proposé dans cette boutique.',
  },
  'error.ORDER_TYPE_FIELD_REQUIRED': {
    en: 'This order type needs more details: {detail}',
    id: 'Jenis pesanan ini butuh data tambahan: {detail}',
    fr: 'Ce type de commande demande d’autres informations : {detail}',
  },
  'error.ORDER_TYPE_CUSTOMER_MISMATCH': {
    en: 'A platform order belongs to the platform’s customer.',
    id: 'Pesanan platform menjadi milik pelanggan platform itu.',
    fr: 'Une commande de plateforme appartient au client de la plateforme.',
  },
  'error.ORDER_TYPE_PAID': {
    en: 'Money was already taken on this ticket: its order type cannot change.',
    id: 'Pesanan ini sudah dibayar sebagian: jenis pesanannya tidak dapat diubah.',
    fr: 'De l’argent a déjà été encaissé sur ce ticket : son type de commande ne peut plus changer.',
  },
  'error.ITEM_HIDDEN_FOR_ORDER_TYPE': {
    en: 'This item is not sold for this order type.',
    id: 'Produk ini tidak dijual untuk jenis pesanan ini.',
    fr: 'Cet article n’est pas vendu pour ce type de commande.',
  },
  'error.PAYMENT_METHOD_NOT_ALLOWED': {
    en: 'This payment method is not accepted for this order type.',
    id: 'Metode pembayaran ini tidak diterima untuk jenis pesanan ini.',
    fr: 'Ce mode de paiement n’est pas accepté pour ce type de commande.',
  },
  'error.EXTERNAL_REF_TAKEN': {
    en: 'This platform order number is already on a sale of this shop.',
    id: 'Nomor pesanan platform ini sudah ada di penjualan toko ini.',
    fr: 'Ce numéro de commande de la plateforme figure déjà sur une vente de cette boutique.',
  },

  // Sales and receipts
  'error.SALE_EXISTS': {
    en: 'This sale is already recorded.',
    id: 'Penjualan ini sudah tercatat.',
    fr: 'Cette vente est déjà enregistrée.',
  },
  'error.UNKNOWN_SALE': { en: 'Receipt not found.', id: 'Struk tidak ditemukan.', fr: 'Reçu introuvable.' },
  'error.SALE_VOIDED': {
    en: 'This sale was voided.',
    id: 'Penjualan ini sudah dibatalkan.',
    fr: 'Cette vente a été annulée.',
  },
  'error.INVALID_LINE': {
    en: 'A plugin cannot change the item of a line.',
    id: 'Plugin tidak dapat mengganti produk suatu baris.',
    fr: 'Un plugin ne peut pas changer l’article d’une ligne.',
  },
  'error.INVALID_RECEIPT_NUMBER': {
    en: 'Invalid receipt number (PREFIX-n expected).',
    id: 'Nomor struk tidak valid (format PREFIKS-n).',
    fr: 'Numéro de reçu invalide (PRÉFIXE-n attendu).',
  },
  'error.RECEIPT_NUMBER_TAKEN': {
    en: 'This receipt number is already used by another sale: the sale was not renumbered, check the shop’s tills.',
    id: 'Nomor struk ini sudah dipakai penjualan lain: penjualan ini tidak diberi nomor baru, periksa kasir-kasir toko.',
    fr: 'Ce numéro de reçu sert déjà à une autre vente : la vente n’a pas été renumérotée, vérifiez les caisses de la boutique.',
  },
  'error.RECEIPT_PREFIX_TAKEN': {
    en: 'This receipt prefix belongs to another till of the instance: the till receives its own prefix and renumbers its pending sales by itself.',
    id: 'Prefiks struk ini milik kasir lain: kasir ini akan menerima prefiksnya sendiri dan memberi nomor baru pada penjualan yang tertunda.',
    fr: 'Ce préfixe de reçu appartient à une autre caisse : celle-ci reçoit son propre préfixe et renumérote seule ses ventes en attente.',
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
  'error.SALE_CUSTOMER_LOCKED': {
    en: 'The customer of this sale can no longer change.',
    id: 'Pelanggan penjualan ini tidak dapat diubah lagi.',
    fr: 'Le client de cette vente ne peut plus changer.',
  },
  'error.SALE_CUSTOMER_UNCHANGED': {
    en: 'This sale already belongs to this customer.',
    id: 'Penjualan ini sudah atas nama pelanggan ini.',
    fr: 'Cette vente est déjà à ce client.',
  },
  'error.SALE_CUSTOMER_EXISTS': {
    en: 'This customer change already exists.',
    id: 'Perubahan pelanggan ini sudah ada.',
    fr: 'Ce changement de client existe déjà.',
  },

  // Refunds, voids and payment corrections
  'error.NOT_REFUNDABLE': {
    en: 'This receipt is a refund: it cannot be refunded.',
    id: 'Struk ini adalah refund: tidak dapat di-refund lagi.',
    fr: 'Ce reçu est un remboursement : il ne peut pas être remboursé.',
  },
  'error.UNKNOWN_LINE': {
    en: 'This line is not on the original receipt.',
    id: 'Baris ini tidak ada di struk asli.',
    fr: 'Cette ligne ne figure pas sur le reçu d’origine.',
  },
  'error.DUPLICATE_LINE': {
    en: 'The same line appears twice.',
    id: 'Baris yang sama muncul dua kali.',
    fr: 'La même ligne apparaît deux fois.',
  },
  'error.AMBIGUOUS_LINE': {
    en: 'This item is on several lines of the receipt: choose the line to refund.',
    id: 'Produk ini ada di beberapa baris struk: pilih baris yang di-refund.',
    fr: 'Cet article figure sur plusieurs lignes du reçu : choisissez la ligne à rembourser.',
  },
  'error.INVALID_REFUND_LINE': {
    en: 'Invalid refund line: choose an item from the receipt.',
    id: 'Baris refund tidak valid: pilih produk dari struk.',
    fr: 'Ligne de remboursement invalide : choisissez un article du reçu.',
  },
  'error.REFUND_EXCEEDS_SOLD': {
    en: 'The refunded quantity exceeds the quantity sold.',
    id: 'Jumlah yang di-refund melebihi jumlah yang terjual.',
    fr: 'La quantité remboursée dépasse la quantité vendue.',
  },
  'error.REFUND_PAYMENT_MISMATCH': {
    en: 'Refund payments must match its total exactly.',
    id: 'Pembayaran refund harus sama persis dengan totalnya.',
    fr: 'Les paiements du remboursement doivent égaler exactement son total.',
  },
  'error.REFUND_METHOD_NOT_REFUNDABLE': {
    en: 'QRIS cannot be used to pay money back. Choose cash or another method.',
    id: 'QRIS tidak dapat dipakai untuk mengembalikan uang. Pilih tunai atau metode lain.',
    fr: 'QRIS ne permet pas de rendre l’argent. Choisissez les espèces ou un autre mode.',
  },
  'error.REFUND_EXCEEDS_PAYMENT': {
    en: 'The refund exceeds what is left of the payment.',
    id: 'Refund melebihi sisa pembayaran.',
    fr: 'Le remboursement dépasse ce qui reste du paiement.',
  },
  'error.VOID_NOT_ALLOWED': {
    en: 'This sale can no longer be voided: make a refund instead.',
    id: 'Penjualan ini tidak dapat dibatalkan lagi: buat refund saja.',
    fr: 'Cette vente ne peut plus être annulée : faites un remboursement.',
  },
  'error.VOID_NOT_FULL': {
    en: 'A void cancels the whole sale, every line in full.',
    id: 'Pembatalan berlaku untuk seluruh penjualan, semua baris penuh.',
    fr: 'Une annulation porte sur toute la vente, chaque ligne en entier.',
  },
  'error.VOID_SHIFT_CLOSED': {
    en: 'This sale’s shift is closed: only a refund is still possible.',
    id: 'Shift penjualan ini sudah ditutup: hanya refund yang masih bisa.',
    fr: 'La session de cette vente est clôturée : seul un remboursement reste possible.',
  },
  'error.CORRECTION_EXISTS': {
    en: 'This payment correction is already recorded.',
    id: 'Koreksi pembayaran ini sudah tercatat.',
    fr: 'Cette correction de paiement est déjà enregistrée.',
  },
  'error.REPAY_NOT_ALLOWED': {
    en: 'This receipt’s method cannot change (refunded, archived or paid in shares): refund it.',
    id: 'Metode pembayaran struk ini tidak dapat diubah (sudah di-refund, diarsipkan atau dibayar per bagian): buat refund.',
    fr: 'Le mode de ce reçu ne peut pas changer (remboursé, archivé ou payé en parts) : remboursez-le.',
  },
  'error.REPAY_SHIFT_CLOSED': {
    en: 'The shift of this receipt is closed: refund it.',
    id: 'Shift struk ini sudah ditutup: buat refund.',
    fr: 'La session de ce reçu est clôturée : remboursez-le.',
  },
  'error.REPAY_TOTAL_MISMATCH': {
    en: 'The new payments must cover the receipt total exactly.',
    id: 'Pembayaran baru harus sama persis dengan total struk.',
    fr: 'Les nouveaux paiements doivent couvrir exactement le total du reçu.',
  },
  'error.REPAY_UNCHANGED': {
    en: 'These are already the receipt’s payments.',
    id: 'Pembayaran struk ini memang sudah seperti itu.',
    fr: 'Ce sont déjà les paiements de ce reçu.',
  },

  // Payments
  'error.UNKNOWN_PAYMENT_METHOD': {
    en: 'Unknown payment method.',
    id: 'Metode pembayaran tidak dikenal.',
    fr: 'Mode de paiement inconnu.',
  },
  'error.PAYMENT_METHOD_INACTIVE': {
    en: 'This payment method is deactivated.',
    id: 'Metode pembayaran ini nonaktif.',
    fr: 'Ce mode de paiement est désactivé.',
  },
  'error.INVALID_PAYMENT': {
    en: 'This field does not belong to this payment method.',
    id: 'Isian ini bukan untuk metode pembayaran ini.',
    fr: 'Ce champ ne correspond pas à ce mode de paiement.',
  },
  'error.INSUFFICIENT_PAYMENT': {
    en: 'The amount received does not cover the total.',
    id: 'Uang yang diterima tidak mencukupi total.',
    fr: 'Le montant reçu ne couvre pas le total.',
  },
  'error.OVERPAYMENT': {
    en: 'This payment is extra: the total is already paid.',
    id: 'Pembayaran ini berlebih: total sudah lunas.',
    fr: 'Ce paiement est en trop : le total est déjà payé.',
  },
  'error.PAYMENT_EXISTS': {
    en: 'This payment is already recorded.',
    id: 'Pembayaran ini sudah tercatat.',
    fr: 'Ce paiement est déjà enregistré.',
  },
  'error.UNKNOWN_PAYMENT': {
    en: 'Payment not found on this ticket.',
    id: 'Pembayaran tidak ditemukan di pesanan ini.',
    fr: 'Paiement introuvable sur ce ticket.',
  },
  'error.PAYMENT_ALREADY_REFUNDED': {
    en: 'This share was already given back.',
    id: 'Bagian ini sudah dikembalikan.',
    fr: 'Cette part a déjà été rendue.',
  },
  'error.SPLIT_PART_INVALID': {
    en: 'Invalid bill part: an item is not on the receipt or more than was sold is split.',
    id: 'Bagian tagihan tidak valid: ada produk yang tidak ada di struk atau dibagi melebihi yang terjual.',
    fr: 'Part d’addition invalide : un article n’est pas sur le reçu ou la quantité partagée dépasse la vente.',
  },
  'error.INSUFFICIENT_POINTS': {
    en: 'This customer does not have enough points.',
    id: 'Poin pelanggan ini tidak cukup.',
    fr: 'Ce client n’a pas assez de points.',
  },
  'error.INVALID_POINTS': {
    en: 'Invalid points: enter a whole number whose value the discount covers.',
    id: 'Poin tidak valid: isi bilangan bulat yang nilainya tertutup oleh diskon.',
    fr: 'Points invalides : saisissez un nombre entier dont la remise couvre la valeur.',
  },
  'error.PAYMENT_ATTEMPT_REQUIRED': {
    en: 'Integrated method: the payment must be confirmed by the provider, not ticked by hand.',
    id: 'Metode terintegrasi: pembayaran harus dikonfirmasi oleh penyedia, tidak dicentang manual.',
    fr: 'Mode intégré : le paiement doit être confirmé par le prestataire, pas coché à la main.',
  },
  'error.PAYMENT_ATTEMPT_UNEXPECTED': {
    en: 'This method is not integrated with a provider.',
    id: 'Metode ini tidak terhubung dengan penyedia.',
    fr: 'Ce mode n’est pas relié à un prestataire.',
  },
  'error.PAYMENT_ATTEMPT_PENDING': {
    en: 'A previous payment is still waiting for the provider: check its status first.',
    id: 'Pembayaran sebelumnya masih menunggu penyedia: periksa dulu statusnya.',
    fr: 'Un paiement précédent attend encore le prestataire : vérifiez d’abord son état.',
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
  'error.PAYMENT_SUBJECT_REQUIRED': {
    en: 'A payment must name its ticket or sale.',
    id: 'Pembayaran harus menyebut pesanan atau penjualannya.',
    fr: 'Un paiement doit indiquer son ticket ou sa vente.',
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
  'error.PAYMENT_NOT_CANCELLABLE': {
    en: 'The provider already decided this payment; it cannot be cancelled.',
    id: 'Penyedia sudah memutuskan pembayaran ini; tidak dapat dibatalkan.',
    fr: 'Le prestataire a déjà tranché ce paiement ; il ne peut pas être annulé.',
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
  'error.PSP_ACCOUNT_INVALID': {
    en: 'Provider account incomplete or invalid.',
    id: 'Akun penyedia tidak lengkap atau tidak valid.',
    fr: 'Compte prestataire incomplet ou invalide.',
  },
  'error.PSP_AMOUNT_LIMIT': {
    en: 'One QRIS payment is at most Rp 10,000,000: use another method.',
    id: 'Satu pembayaran QRIS maksimal Rp 10.000.000: gunakan metode lain.',
    fr: 'Un paiement QRIS ne dépasse pas Rp 10 000 000 : utilise un autre mode.',
  },
  'error.PSP_TIP_UNSUPPORTED': {
    en: 'A tip cannot be added to a QRIS payment yet.',
    id: 'Tip belum dapat ditambahkan ke pembayaran QRIS.',
    fr: 'Un pourboire ne peut pas encore s’ajouter à un paiement QRIS.',
  },
  'error.PSP_METHOD_NOT_PSP': {
    en: 'This payment method is not settled by a payment provider.',
    id: 'Metode pembayaran ini tidak lewat penyedia pembayaran.',
    fr: 'Ce mode de paiement ne passe pas par un prestataire.',
  },
  'error.PSP_PROVIDER_UNKNOWN': {
    en: 'Unknown payment provider.',
    id: 'Penyedia pembayaran tidak dikenal.',
    fr: 'Prestataire de paiement inconnu.',
  },
  'error.PSP_PROVIDER_REFUSED': {
    en: 'The payment provider refused to create the QR.',
    id: 'Penyedia pembayaran menolak membuat QR.',
    fr: 'Le prestataire de paiement a refusé de créer le QR.',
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

  // Payment proofs
  'error.PAYMENT_PROOF_REQUIRED': {
    en: 'This payment method needs a photo of the proof.',
    id: 'Metode pembayaran ini butuh foto bukti.',
    fr: 'Ce mode de paiement demande une photo de la preuve.',
  },
  'error.PROOF_INVALID': {
    en: 'Invalid payment proof.',
    id: 'Bukti pembayaran tidak valid.',
    fr: 'Preuve de paiement invalide.',
  },
  'error.PROOF_EXISTS': {
    en: 'This proof already exists.',
    id: 'Bukti ini sudah ada.',
    fr: 'Cette preuve existe déjà.',
  },
  'error.PROOF_TAG_UNKNOWN': {
    en: 'Unknown proof tag in this shop.',
    id: 'Label bukti tidak dikenal di toko ini.',
    fr: 'Étiquette de preuve inconnue dans cette boutique.',
  },
  'error.PROOF_PHOTO_LIMIT': {
    en: 'A payment keeps at most 6 proof photos.',
    id: 'Satu pembayaran maks. 6 foto bukti.',
    fr: 'Un paiement garde 6 photos de preuve au plus.',
  },
  'error.PROOF_PHOTO_UNKNOWN': {
    en: 'This proof photo does not exist or was already removed.',
    id: 'Foto bukti ini tidak ada atau sudah dihapus.',
    fr: 'Cette photo de preuve n’existe pas ou a déjà été retirée.',
  },
  'error.PROOF_PAYMENT_UNKNOWN': {
    en: 'This sale has no such payment.',
    id: 'Pembayaran itu tidak ada di penjualan ini.',
    fr: 'Cette vente n’a pas ce paiement.',
  },

  // Tips
  'error.TIP_INVALID': {
    en: 'Invalid tip (tips on in this shop, paid in money, a cash tip comes out of the cash handed over).',
    id: 'Tip tidak valid (tip aktif di toko ini, dibayar dengan uang, tip tunai diambil dari uang yang diserahkan).',
    fr: 'Pourboire invalide (pourboires actifs dans cette boutique, payé en argent, un pourboire en espèces sort du montant remis).',
  },
  'error.TIP_EXISTS': {
    en: 'This tip is already recorded.',
    id: 'Tip ini sudah tercatat.',
    fr: 'Ce pourboire est déjà enregistré.',
  },
  'error.TIP_ON_ACCOUNT': {
    en: 'A tip cannot be charged to an account.',
    id: 'Tip tidak dapat dibebankan ke akun.',
    fr: 'Un pourboire ne peut pas être porté sur un compte.',
  },
  'error.TIP_TOO_HIGH': {
    en: 'The tip is above the receipt total.',
    id: 'Tip melebihi total struk.',
    fr: 'Le pourboire dépasse le total du reçu.',
  },
  'error.TIP_STAFF_UNKNOWN': {
    en: 'The staff member getting the tip is unknown or inactive.',
    id: 'Karyawan penerima tip tidak dikenal atau nonaktif.',
    fr: 'Le membre de l’équipe qui reçoit le pourboire est inconnu ou inactif.',
  },
  'error.TIP_SPLIT_MISMATCH': {
    en: 'The tip shares do not add up to the tip.',
    id: 'Jumlah bagian tip tidak sama dengan tip.',
    fr: 'Les parts du pourboire ne font pas son total.',
  },
  'error.TIP_SALE_VOIDED': {
    en: 'This sale was voided or its tip given back.',
    id: 'Penjualan ini sudah dibatalkan atau tipnya dikembalikan.',
    fr: 'Cette vente a été annulée ou son pourboire rendu.',
  },
  'error.TIP_WINDOW_CLOSED': {
    en: 'The session of this sale is closed: a manager adds the tip.',
    id: 'Shift penjualan ini sudah ditutup: manajer yang menambahkan tip.',
    fr: 'La session de cette vente est clôturée : un responsable ajoute le pourboire.',
  },

  // Open tickets
  'error.UNKNOWN_TICKET': {
    en: 'This open ticket was not found. Save it or refresh the till.',
    id: 'Pesanan ini tidak ditemukan. Simpan dulu atau muat ulang kasir.',
    fr: 'Ce ticket ouvert est introuvable. Enregistrez-le ou actualisez la caisse.',
  },
  'error.TICKET_EXISTS': {
    en: 'This ticket already exists.',
    id: 'Pesanan ini sudah ada.',
    fr: 'Ce ticket existe déjà.',
  },
  'error.TICKET_CLOSED': {
    en: 'This ticket was already paid or closed on another till: it is not reopened. Check the sale with the manager.',
    id: 'Pesanan ini sudah dibayar atau ditutup di kasir lain: tidak dibuka lagi. Periksa penjualannya bersama manajer.',
    fr: 'Ce ticket a déjà été payé ou fermé sur une autre caisse : il n’est pas rouvert. Vérifiez la vente avec le responsable.',
  },
  'error.TICKET_REVISION_CONFLICT': {
    en: 'This ticket was changed on another till since you opened it: your version is not applied and your lines are kept. Take the current version or keep your lines in a new ticket.',
    id: 'Pesanan ini diubah di kasir lain sejak Anda membukanya: versi Anda tidak diterapkan dan baris Anda tetap tersimpan. Ambil versi terbaru atau simpan baris Anda di pesanan baru.',
    fr: 'Ce ticket a été modifié sur une autre caisse depuis que vous l’avez ouvert : votre version n’est pas appliquée et vos lignes sont gardées. Prenez la version actuelle ou gardez vos lignes dans un nouveau ticket.',
  },
  'error.TICKET_REVISION_REQUIRED': {
    en: 'This ticket was changed on another till: open it again before saving.',
    id: 'Pesanan ini diubah di kasir lain: buka lagi sebelum menyimpan.',
    fr: 'Ce ticket a été modifié sur une autre caisse : rouvrez-le avant d’enregistrer.',
  },
  'error.TICKET_ADD_CONFLICT': {
    en: 'This ticket was changed on another till: open it again, then add the lines.',
    id: 'Pesanan ini diubah di kasir lain: buka lagi, lalu tambahkan barisnya.',
    fr: 'Ce ticket a été modifié sur une autre caisse : rouvrez-le, puis ajoutez les lignes.',
  },
  'error.TICKET_CLAIMED': {
    en: 'Another staff member has taken this ticket. Wait until they release it or their time runs out.',
    id: 'Karyawan lain sedang memegang pesanan ini. Tunggu sampai dilepas atau waktunya habis.',
    fr: 'Un autre membre de l’équipe a pris ce ticket. Attendez qu’il le libère ou que son temps soit écoulé.',
  },
  'error.TICKET_BILLED': {
    en: 'A bill was given: release the bill first to merge or split the ticket.',
    id: 'Tagihan sudah diberikan: buka lagi tagihannya dulu untuk menggabung atau memisah pesanan.',
    fr: 'Une addition a été remise : rouvrez-la d’abord pour fusionner ou partager le ticket.',
  },
  'error.TICKET_NOT_BILLED': {
    en: 'This ticket has no bill to release.',
    id: 'Pesanan ini tidak punya tagihan untuk dibuka lagi.',
    fr: 'Ce ticket n’a pas d’addition à rouvrir.',
  },
  'error.TICKET_OVERPAID': {
    en: 'This amount is more than the ticket still owes (another till may have taken it). The money taken stays to be resolved.',
    id: 'Nominal ini melebihi sisa tagihan pesanan (mungkin sudah diterima kasir lain). Uang yang diterima masih harus diselesaikan.',
    fr: 'Ce montant dépasse ce que le ticket doit encore (une autre caisse l’a peut-être encaissé). L’argent reçu reste à régulariser.',
  },
  'error.TICKET_PAY_ACCOUNT': {
    en: 'A customer account is charged when the ticket is paid in full, not on a share.',
    id: 'Akun pelanggan dibebani saat pesanan dibayar penuh, bukan per bagian.',
    fr: 'Un compte client est débité quand le ticket est payé en entier, pas sur une part.',
  },
  'error.TICKET_HAS_PAYMENTS': {
    en: 'This ticket holds shares already paid: give them back first.',
    id: 'Pesanan ini punya bagian yang sudah dibayar: kembalikan dulu.',
    fr: 'Ce ticket contient des parts déjà payées : rendez-les d’abord.',
  },
  'error.TICKET_TOTAL_BELOW_PAID': {
    en: 'The total would be below what was already paid on this ticket: give a share back first.',
    id: 'Total akan di bawah yang sudah dibayar di pesanan ini: kembalikan dulu satu bagian.',
    fr: 'Le total passerait sous ce qui est déjà payé sur ce ticket : rendez d’abord une part.',
  },
  'error.TICKET_MISMATCH': {
    en: 'Tickets to merge must share the same store and customer.',
    id: 'Pesanan yang digabung harus dari toko dan pelanggan yang sama.',
    fr: 'Les tickets à fusionner doivent avoir la même boutique et le même client.',
  },
  'error.INVALID_TARGET': {
    en: 'The target ticket must be one of the selected tickets.',
    id: 'Pesanan tujuan harus salah satu pesanan yang dipilih.',
    fr: 'Le ticket de destination doit être l’un des tickets choisis.',
  },
  'error.DISCOUNTED_TICKET_MERGE': {
    en: 'Remove ticket discounts before merging.',
    id: 'Hapus diskon pesanan sebelum menggabung.',
    fr: 'Retirez les remises des tickets avant de les fusionner.',
  },
  'error.INVALID_SPLIT': {
    en: 'Choose some of the lines to move, but not all of them.',
    id: 'Pilih sebagian baris yang dipindah, jangan semuanya.',
    fr: 'Choisissez une partie des lignes à déplacer, pas toutes.',
  },
  'error.SPLIT_QUANTITY_INVALID': {
    en: 'The quantity to move exceeds the quantity on the line.',
    id: 'Jumlah yang dipindah melebihi jumlah di baris.',
    fr: 'La quantité à déplacer dépasse celle de la ligne.',
  },
  'error.FIXED_DISCOUNT_SPLIT': {
    en: 'Remove the fixed discount before splitting.',
    id: 'Hapus diskon nominal tetap sebelum memisah.',
    fr: 'Retirez la remise à montant fixe avant de partager.',
  },
  'error.OFFLINE_FORBIDDEN': {
    en: 'This ticket is shared: paying, splitting, merging or deleting it needs the relay till or the server. Try again when one of them is reachable.',
    id: 'Pesanan ini dipakai bersama: membayar, memisah, menggabung atau menghapusnya butuh kasir relay atau server. Coba lagi saat salah satunya terhubung.',
    fr: 'Ce ticket est partagé : le payer, le partager, le fusionner ou le supprimer demande la caisse relais ou le serveur. Réessayez quand l’un des deux est joignable.',
  },
  'error.COVERS_INVALID': {
    en: 'Covers must be 0 to 99.',
    id: 'Jumlah tamu harus 0 sampai 99.',
    fr: 'Le nombre de couverts doit être de 0 à 99.',
  },

  // Tables and zones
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

  // Kitchen slips and stations
  'error.UNKNOWN_KITCHEN_COMMAND': {
    en: 'Unknown kitchen operation.',
    id: 'Operasi dapur tidak dikenal.',
    fr: 'Opération de cuisine inconnue.',
  },
  'error.UNKNOWN_KITCHEN_ORDER': {
    en: 'This order slip was not found.',
    id: 'Bon dapur ini tidak ditemukan.',
    fr: 'Ce bon de cuisine est introuvable.',
  },
  'error.KITCHEN_ORDER_EXISTS': {
    en: 'This order slip already exists.',
    id: 'Bon dapur ini sudah ada.',
    fr: 'Ce bon de cuisine existe déjà.',
  },
  'error.KITCHEN_TRANSITION_INVALID': {
    en: 'This order slip status change is not allowed.',
    id: 'Perubahan status bon dapur ini tidak diizinkan.',
    fr: 'Ce changement d’état du bon de cuisine n’est pas permis.',
  },
  'error.KITCHEN_ITEM_UNAVAILABLE': {
    en: 'An item on the ticket is unavailable.',
    id: 'Ada produk di pesanan yang tidak tersedia.',
    fr: 'Un article du ticket est indisponible.',
  },
  'error.KITCHEN_VARIANT_UNAVAILABLE': {
    en: 'A variant on the ticket is unavailable.',
    id: 'Ada varian di pesanan yang tidak tersedia.',
    fr: 'Une variante du ticket est indisponible.',
  },
  'error.KITCHEN_MODIFIER_UNAVAILABLE': {
    en: 'An add-on on the ticket is unavailable.',
    id: 'Ada tambahan di pesanan yang tidak tersedia.',
    fr: 'Un supplément du ticket est indisponible.',
  },
  'error.KITCHEN_NO_CHANGES': {
    en: 'This ticket was already sent to this station with no changes.',
    id: 'Pesanan ini sudah dikirim ke stasiun ini tanpa perubahan.',
    fr: 'Ce ticket a déjà été envoyé à ce poste, sans changement.',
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
  'error.LAST_STATION': {
    en: 'At least one active preparation station must remain.',
    id: 'Minimal satu stasiun persiapan harus tetap aktif.',
    fr: 'Il doit rester au moins un poste de préparation actif.',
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
    id: 'Printer Bluetooth atau USB milik satu kasir: pilih « di kasir » untuk stasiun ini.',
    fr: 'Une imprimante Bluetooth ou USB appartient à une seule caisse : choisissez « sur la caisse » pour ce poste.',
  },
  'error.STATION_REPLACES_INVALID': {
    en: 'A zone station replaces another active station, for at least one zone.',
    id: 'Stasiun zona menggantikan stasiun aktif lain, untuk minimal satu zona.',
    fr: 'Un poste de zone remplace un autre poste actif, pour au moins une zone.',
  },

  // Shifts, cash and the drawer
  'error.SHIFT_REQUIRED': {
    en: 'No open shift at this store. Open a shift before selling.',
    id: 'Tidak ada shift terbuka di toko ini. Buka shift sebelum berjualan.',
    fr: 'Aucune session de caisse ouverte dans cette boutique. Ouvrez une session avant de vendre.',
  },
  'error.SHIFT_ALREADY_OPEN': {
    en: 'A shift is already open for this till or staff member.',
    id: 'Sudah ada shift terbuka untuk kasir atau karyawan ini.',
    fr: 'Une session est déjà ouverte pour cette caisse ou ce membre de l’équipe.',
  },
  'error.SHIFT_EXISTS': {
    en: 'This shift is already recorded.',
    id: 'Shift ini sudah tercatat.',
    fr: 'Cette session est déjà enregistrée.',
  },
  'error.SHIFT_CLOSED': {
    en: 'This shift is closed. Open a new shift.',
    id: 'Shift ini sudah ditutup. Buka shift baru.',
    fr: 'Cette session est clôturée. Ouvrez une nouvelle session.',
  },
  'error.UNKNOWN_SHIFT': { en: 'Shift not found.', id: 'Shift tidak ditemukan.', fr: 'Session introuvable.' },
  'error.SHIFT_AMBIGUOUS': {
    en: 'Several shifts are open at this store. Choose the shift.',
    id: 'Beberapa shift terbuka di toko ini. Pilih shiftnya.',
    fr: 'Plusieurs sessions sont ouvertes dans cette boutique. Choisissez la session.',
  },
  'error.SHIFT_STORE_MISMATCH': {
    en: 'This shift belongs to another store.',
    id: 'Shift ini milik toko lain.',
    fr: 'Cette session appartient à une autre boutique.',
  },
  'error.DIFFERENCE_REASON_REQUIRED': {
    en: 'The difference exceeds the store threshold: give the reason for the difference.',
    id: 'Selisih melebihi batas toko: isi alasan selisihnya.',
    fr: 'L’écart dépasse le seuil de la boutique : indiquez le motif de l’écart.',
  },
  'error.DENOMINATIONS_MISMATCH': {
    en: 'The notes and coins do not add up to the counted cash.',
    id: 'Jumlah uang kertas dan koin tidak sama dengan tunai yang dihitung.',
    fr: 'Les billets et les pièces ne font pas le total compté.',
  },
  'error.INVALID_COUNT': {
    en: 'Cash and account payments are not counted by slip: leave them out.',
    id: 'Tunai dan pembayaran ke akun tidak dihitung dari slip: kosongkan.',
    fr: 'Les espèces et les comptes ne se comptent pas par justificatif : laissez-les vides.',
  },
  'error.CASH_MOVE_EXISTS': {
    en: 'This cash movement is already recorded.',
    id: 'Kas masuk atau keluar ini sudah tercatat.',
    fr: 'Ce mouvement d’espèces est déjà enregistré.',
  },
  'error.INVALID_CASH_MOVE': {
    en: 'Only a cash out carries a category, a supplier or a photo.',
    id: 'Hanya kas keluar yang punya kategori, pemasok atau foto.',
    fr: 'Seule une sortie d’espèces porte une catégorie, un fournisseur ou une photo.',
  },
  'error.DRAWER_ALREADY_OPENED': {
    en: 'The drawer was already opened for this operation.',
    id: 'Laci sudah dibuka untuk operasi ini.',
    fr: 'Le tiroir a déjà été ouvert pour cette opération.',
  },
  'error.DRAWER_OPENING_EXISTS': {
    en: 'This drawer opening is already recorded.',
    id: 'Pembukaan laci ini sudah tercatat.',
    fr: 'Cette ouverture du tiroir est déjà enregistrée.',
  },
  'error.DRAWER_NO_CASH': {
    en: 'Only a cash payment or refund opens the drawer.',
    id: 'Hanya pembayaran atau refund tunai yang membuka laci.',
    fr: 'Seul un paiement ou un remboursement en espèces ouvre le tiroir.',
  },
  'error.INVALID_DRAWER_OPENING': {
    en: 'Invalid drawer opening. Open the drawer from the till again.',
    id: 'Pembukaan laci tidak valid. Buka lagi dari kasir.',
    fr: 'Ouverture du tiroir invalide. Rouvrez-le depuis la caisse.',
  },
  'error.UNKNOWN_DRAWER_SOURCE': {
    en: 'The sale, refund or cash movement of this drawer opening was not found.',
    id: 'Penjualan, refund atau kas dari pembukaan laci ini tidak ditemukan.',
    fr: 'La vente, le remboursement ou le mouvement d’espèces de cette ouverture est introuvable.',
  },

  // Rights and manager approval
  'error.FORBIDDEN': {
    en: 'This operation is reserved for the owner or not allowed for your role.',
    id: 'Operasi ini khusus pemilik atau tidak diizinkan untuk peran Anda.',
    fr: 'Cette opération est réservée au propriétaire ou n’est pas permise à votre rôle.',
  },
  'error.STAFF_PERMISSION_DENIED': {
    en: 'Your role does not allow this operation.',
    id: 'Peran Anda tidak mengizinkan operasi ini.',
    fr: 'Votre rôle ne permet pas cette opération.',
  },
  'error.DEVICE_PROFILE_FORBIDDEN': {
    en: "This device's profile does not allow this operation: do it at a till.",
    id: 'Profil perangkat ini tidak mengizinkan operasi ini: lakukan di kasir.',
    fr: 'Le profil de cet appareil ne permet pas cette opération : faites-la sur une caisse.',
  },
  'error.DEVICE_STORE_MISMATCH': {
    en: 'This till is bound to another store.',
    id: 'Kasir ini terikat ke toko lain.',
    fr: 'Cette caisse est liée à une autre boutique.',
  },
  'error.CUSTOMER_FIELDS_PROTECTED': {
    en: 'A cashier can only change a customer’s name, contact details and notes.',
    id: 'Kasir hanya dapat mengubah nama, kontak dan catatan pelanggan.',
    fr: 'Un caissier ne peut modifier que le nom, les coordonnées et les notes d’un client.',
  },
  'error.LOYALTY_BALANCE_PROTECTED': {
    en: 'A cashier cannot change a customer’s points balance.',
    id: 'Kasir tidak dapat mengubah saldo poin pelanggan.',
    fr: 'Un caissier ne peut pas modifier le solde de points d’un client.',
  },
  'error.PAYMENT_QR_OWNER_ONLY': {
    en: 'Only the owner can change the payment QR code. The other settings of this method stay editable.',
    id: 'Hanya pemilik yang dapat mengubah kode QR pembayaran. Pengaturan lain metode ini tetap dapat diubah.',
    fr: 'Seul le propriétaire peut changer le code QR de paiement. Les autres réglages de ce mode restent modifiables.',
  },
  'error.RECEIPT_ADDRESS_DENIED': {
    en: "This receipt can only be sent to the sale's customer address.",
    id: 'Struk ini hanya dapat dikirim ke alamat pelanggan penjualan.',
    fr: 'Ce reçu ne peut être envoyé qu’à l’adresse du client de la vente.',
  },
  'error.BILL_REPRINT_FORBIDDEN': {
    en: 'Only a manager can print a copy of the bill in this shop.',
    id: 'Hanya manajer yang dapat mencetak salinan tagihan di toko ini.',
    fr: 'Seul un responsable peut imprimer une copie de l’addition dans cette boutique.',
  },
  'error.STOCK_REVIEW_REQUIRED': {
    en: 'Send this change from Stock movements, Stock counts or Receiving: a manager reviews it before the stock changes.',
    id: 'Kirim perubahan ini dari Mutasi stok, Hitung stok atau Penerimaan barang: manajer memeriksanya sebelum stok berubah.',
    fr: 'Envoyez ce changement depuis Mouvements de stock, Comptages ou Réception : un responsable le vérifie avant que le stock change.',
  },
  'error.APPROVAL_REQUIRED': {
    en: 'A manager must approve with their PIN.',
    id: 'Manajer harus menyetujui dengan PIN-nya.',
    fr: 'Un responsable doit approuver avec son code PIN.',
  },
  'error.APPROVAL_INVALID': {
    en: 'This person cannot approve this operation.',
    id: 'Orang ini tidak dapat menyetujui operasi ini.',
    fr: 'Cette personne ne peut pas approuver cette opération.',
  },
  'error.APPROVAL_SELF': {
    en: 'A manager cannot approve their own operation.',
    id: 'Manajer tidak dapat menyetujui operasinya sendiri.',
    fr: 'Un responsable ne peut pas approuver sa propre opération.',
  },
  'error.APPROVER_NOT_ALLOWED': {
    en: "This person's role ceiling is below this amount: another manager must approve.",
    id: 'Batas peran orang ini di bawah nominal ini: manajer lain harus menyetujui.',
    fr: 'Le plafond du rôle de cette personne est sous ce montant : un autre responsable doit approuver.',
  },
  'error.INVALID_APPROVAL': { en: 'Invalid approval.', id: 'Persetujuan tidak valid.', fr: 'Approbation invalide.' },
  'error.APPROVAL_GRANT_INVALID': {
    en: 'Approval refused: the manager must sign in once online on this till.',
    id: 'Persetujuan ditolak: manajer harus masuk sekali secara online di kasir ini.',
    fr: 'Approbation refusée : le responsable doit se connecter une fois en ligne sur cette caisse.',
  },

  // Staff, roles and PINs
  'error.UNKNOWN_STAFF': {
    en: 'Unknown or inactive staff member.',
    id: 'Karyawan tidak dikenal atau nonaktif.',
    fr: 'Membre de l’équipe inconnu ou inactif.',
  },
  'error.STAFF_STORE_DENIED': {
    en: "This team member is not assigned to this till's shop.",
    id: 'Karyawan ini tidak ditugaskan di toko kasir ini.',
    fr: 'Ce membre de l’équipe n’est pas affecté à la boutique de cette caisse.',
  },
  'error.STAFF_ROLE_UNKNOWN': {
    en: 'This role does not exist or is inactive.',
    id: 'Peran ini tidak ada atau nonaktif.',
    fr: 'Ce rôle n’existe pas ou est inactif.',
  },
  'error.INVALID_STORE_ROLE': {
    en: 'Invalid role per shop: pick an active role other than owner.',
    id: 'Peran per toko tidak valid: pilih peran aktif selain pemilik.',
    fr: 'Rôle par boutique invalide : choisissez un rôle actif autre que propriétaire.',
  },
  'error.STORE_ROLE_NOT_ASSIGNED': {
    en: 'A shop has its own role but is no longer selected: remove its role first (Role per shop).',
    id: 'Ada toko dengan peran sendiri yang tidak dipilih lagi: hapus dulu perannya (Peran per toko).',
    fr: 'Une boutique a son propre rôle mais n’est plus choisie : retirez d’abord ce rôle (Rôle par boutique).',
  },
  'error.PERMISSION_UNKNOWN': { en: 'Unknown right.', id: 'Izin tidak dikenal.', fr: 'Droit inconnu.' },
  'error.PERMISSION_NOT_IN_BASE': {
    en: "This right goes beyond the role's template.",
    id: 'Izin ini melampaui templat peran.',
    fr: 'Ce droit dépasse le modèle du rôle.',
  },
  'error.ROLE_IN_USE': {
    en: 'Active staff members still have this role.',
    id: 'Masih ada karyawan aktif dengan peran ini.',
    fr: 'Des membres actifs de l’équipe ont encore ce rôle.',
  },
  'error.ROLE_SYSTEM_LOCKED': {
    en: 'This built-in role keeps its template; the owner keeps every right.',
    id: 'Peran bawaan ini tetap memakai templatnya; pemilik tetap punya semua izin.',
    fr: 'Ce rôle d’origine garde son modèle ; le propriétaire garde tous les droits.',
  },
  'error.LAST_OWNER': {
    en: 'At least one active owner must remain.',
    id: 'Minimal satu pemilik harus tetap aktif.',
    fr: 'Il doit rester au moins un propriétaire actif.',
  },
  'error.OWNER_EXISTS': {
    en: 'This workspace already has an owner. Sign in.',
    id: 'Ruang kerja ini sudah punya pemilik. Masuk dengan akun Anda.',
    fr: 'Cet espace a déjà un propriétaire. Connectez-vous.',
  },
  'error.INVALID_PIN': { en: 'Wrong PIN.', id: 'PIN salah.', fr: 'Code PIN incorrect.' },
  'error.PIN_LOCKED': {
    en: 'Too many wrong attempts for this account. Try again later.',
    id: 'Terlalu banyak percobaan salah untuk akun ini. Coba lagi nanti.',
    fr: 'Trop d’essais incorrects pour ce compte. Réessayez plus tard.',
  },
  'error.PIN_ALREADY_SET': {
    en: 'You already have a PIN: the till is set up, open it with your PIN.',
    id: 'Anda sudah punya PIN: kasir sudah siap, buka dengan PIN Anda.',
    fr: 'Vous avez déjà un code PIN : la caisse est prête, ouvrez-la avec ce code.',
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

  // Staff sign-in on a till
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
  'error.STAFF_GRANT_STORE': {
    en: 'This sign-in was opened in another shop: enter your PIN again.',
    id: 'Anda masuk di toko lain: masukkan lagi PIN Anda.',
    fr: 'Cette connexion a été ouverte dans une autre boutique : saisissez à nouveau votre code PIN.',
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
  'error.GRANT_REVOKED': {
    en: 'Your rights changed: sign in again with your PIN.',
    id: 'Izin Anda berubah: masuk lagi dengan PIN Anda.',
    fr: 'Vos droits ont changé : reconnectez-vous avec votre code PIN.',
  },

  // Accounts of the Console: password, session, two-step verification
  'error.ACCOUNT_INVALID': {
    en: 'Wrong e-mail or password.',
    id: 'Email atau kata sandi salah.',
    fr: 'E-mail ou mot de passe incorrect.',
  },
  'error.ACCOUNT_PASSWORD_INVALID': {
    en: 'Wrong account or password. No password yet? Ask the owner to set it in your sheet, or use the owner key.',
    id: 'Akun atau kata sandi salah. Belum punya kata sandi? Minta pemilik mengaturnya di data Anda, atau gunakan kunci pemilik.',
    fr: 'Compte ou mot de passe incorrect. Pas encore de mot de passe ? Demandez au propriétaire de le définir dans votre fiche, ou utilisez la clé owner.',
  },
  'error.ACCOUNT_PASSWORD_REQUIRED': {
    en: 'The dashboard asks for the account password (10 characters minimum): the PIN alone is no longer enough.',
    id: 'Dashboard meminta kata sandi akun (minimal 10 karakter): PIN saja tidak cukup lagi.',
    fr: 'Le tableau de bord demande le mot de passe du compte (10 caractères au minimum) : le code PIN seul ne suffit plus.',
  },
  'error.ACCOUNT_PASSWORD_WEAK': {
    en: 'The password must hold 10 to 256 characters.',
    id: 'Kata sandi harus 10 sampai 256 karakter.',
    fr: 'Le mot de passe doit compter de 10 à 256 caractères.',
  },
  'error.ACCOUNT_NOT_VERIFIED': {
    en: 'This account is not validated yet: open the invitation link received by e-mail.',
    id: 'Akun ini belum divalidasi: buka tautan undangan di email Anda.',
    fr: 'Ce compte n’est pas encore validé : ouvrez le lien d’invitation reçu par e-mail.',
  },
  'error.ACCOUNT_ORIGIN_MISSING': {
    en: "The server's public address is not set: no link can be sent.",
    id: 'Alamat publik server belum diatur: tautan tidak dapat dikirim.',
    fr: 'L’adresse publique du serveur n’est pas réglée : aucun lien ne peut être envoyé.',
  },
  'error.ACCOUNT_ROLE_DENIED': {
    en: 'Only an owner or a manager sets up a till with their account. Ask them for a device code.',
    id: 'Hanya pemilik atau manajer yang menyiapkan kasir dengan akunnya. Minta kode perangkat kepada mereka.',
    fr: 'Seul un propriétaire ou un responsable installe une caisse avec son compte. Demandez-lui un code d’appareil.',
  },
  'error.TOKEN_INVALID': {
    en: 'This link is no longer valid (already used, expired or replaced). Ask for a new one.',
    id: 'Tautan ini tidak berlaku lagi (sudah dipakai, kedaluwarsa atau diganti). Minta yang baru.',
    fr: 'Ce lien n’est plus valable (déjà utilisé, expiré ou remplacé). Demandez-en un nouveau.',
  },
  'error.SESSION_EXPIRED': {
    en: 'Your session expired. Sign in again.',
    id: 'Sesi Anda sudah berakhir. Masuk lagi.',
    fr: 'Votre session a expiré. Reconnectez-vous.',
  },
  'error.SESSION_REVOKED': {
    en: 'Your session was revoked (PIN, password, role or access changed). Sign in again.',
    id: 'Sesi Anda dicabut (PIN, kata sandi, peran atau akses berubah). Masuk lagi.',
    fr: 'Votre session a été révoquée (code PIN, mot de passe, rôle ou accès modifié). Reconnectez-vous.',
  },
  'error.SESSION_INVALID': {
    en: 'Unknown session. Sign in again.',
    id: 'Sesi tidak dikenal. Masuk lagi.',
    fr: 'Session inconnue. Reconnectez-vous.',
  },
  'error.SESSION_NOT_FOUND': {
    en: 'This session has already ended.',
    id: 'Sesi ini sudah berakhir.',
    fr: 'Cette session est déjà terminée.',
  },
  'error.SESSION_ROLE_DENIED': {
    en: 'Only an owner or manager account opens the dashboard.',
    id: 'Hanya akun pemilik atau manajer yang membuka dashboard.',
    fr: 'Seul un compte propriétaire ou responsable ouvre le tableau de bord.',
  },
  'error.INVALID_SCOPE': {
    en: 'Choose a session to end.',
    id: 'Pilih sesi yang akan diakhiri.',
    fr: 'Choisissez une session à fermer.',
  },
  'error.UNAUTHORIZED': {
    en: 'You are not signed in. Sign in again.',
    id: 'Anda belum masuk. Masuk lagi.',
    fr: 'Vous n’êtes pas connecté. Reconnectez-vous.',
  },
  'error.TWO_FACTOR_INVALID': {
    en: 'Wrong or already used code.',
    id: 'Kode salah atau sudah dipakai.',
    fr: 'Code incorrect ou déjà utilisé.',
  },
  'error.TWO_FACTOR_LOCKED': {
    en: 'Too many wrong codes for this account. Try again later.',
    id: 'Terlalu banyak kode salah untuk akun ini. Coba lagi nanti.',
    fr: 'Trop de codes incorrects pour ce compte. Réessayez plus tard.',
  },
  'error.TWO_FACTOR_EXPIRED': {
    en: 'This sign-in step expired. Sign in again.',
    id: 'Langkah masuk ini sudah kedaluwarsa. Masuk lagi.',
    fr: 'Cette étape de connexion a expiré. Reconnectez-vous.',
  },
  'error.TWO_FACTOR_ACTIVE': {
    en: 'Two-step verification is already on.',
    id: 'Verifikasi dua langkah sudah aktif.',
    fr: 'La vérification en deux étapes est déjà activée.',
  },
  'error.TWO_FACTOR_OFF': {
    en: 'Two-step verification is off for this account.',
    id: 'Verifikasi dua langkah nonaktif untuk akun ini.',
    fr: 'La vérification en deux étapes est désactivée pour ce compte.',
  },
  'error.TWO_FACTOR_NOT_PENDING': {
    en: 'No 2FA setup in progress. Start again.',
    id: 'Tidak ada penyiapan 2FA yang berjalan. Mulai lagi.',
    fr: 'Aucune activation 2FA en cours. Recommencez.',
  },
  'error.TWO_FACTOR_POLICY': {
    en: '2FA is required for this account: it cannot be turned off.',
    id: '2FA wajib untuk akun ini: tidak dapat dinonaktifkan.',
    fr: 'La 2FA est obligatoire pour ce compte : elle ne peut pas être désactivée.',
  },
  'error.TWO_FACTOR_SETUP_FIRST': {
    en: 'Turn on 2FA on your own account first.',
    id: 'Aktifkan dulu 2FA di akun Anda sendiri.',
    fr: 'Activez d’abord la 2FA sur votre propre compte.',
  },
  'error.TWO_FACTOR_SETUP_IN_CONSOLE': {
    en: 'Your account must turn on two-step verification first: sign in to the Console in a browser, then come back.',
    id: 'Akun Anda harus mengaktifkan verifikasi dua langkah dulu: masuk ke Konsol di browser, lalu kembali.',
    fr: 'Votre compte doit d’abord activer la vérification en deux étapes : connectez-vous à la Console dans un navigateur, puis revenez.',
  },
  'error.INVALID_TWO_FACTOR_POLICY': {
    en: 'Unknown 2FA rule.',
    id: 'Aturan 2FA tidak dikenal.',
    fr: 'Règle 2FA inconnue.',
  },
  'error.INVITE_EMAIL_TAKEN': {
    en: 'This e-mail address already belongs to an account.',
    id: 'Alamat email ini sudah dipakai sebuah akun.',
    fr: 'Cette adresse e-mail appartient déjà à un compte.',
  },
  'error.INVITE_NOT_PENDING': {
    en: 'This account no longer waits for an invitation.',
    id: 'Akun ini tidak lagi menunggu undangan.',
    fr: 'Ce compte n’attend plus d’invitation.',
  },
  'error.INVITE_ROLE_DENIED': {
    en: 'This role cannot be invited: it goes beyond your rights or opens no dashboard.',
    id: 'Peran ini tidak dapat diundang: melampaui izin Anda atau tidak membuka dashboard.',
    fr: 'Ce rôle ne peut pas être invité : il dépasse vos droits ou n’ouvre aucun tableau de bord.',
  },
  'error.INVITE_STORE_DENIED': {
    en: 'You can only invite into your own shops.',
    id: 'Anda hanya dapat mengundang ke toko Anda sendiri.',
    fr: 'Vous ne pouvez inviter que dans vos propres boutiques.',
  },

  // Setting up a till
  'error.ENROLL_CODE_INVALID': {
    en: 'Unknown setup code. Check it or ask for a new one.',
    id: 'Kode penyiapan tidak dikenal. Periksa kodenya atau minta yang baru.',
    fr: 'Code de configuration inconnu. Vérifiez-le ou demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_EXPIRED': {
    en: 'This setup code expired (10 minutes). Ask for a new one.',
    id: 'Kode penyiapan ini sudah kedaluwarsa (10 menit). Minta yang baru.',
    fr: 'Ce code de configuration a expiré (10 minutes). Demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_USED': {
    en: 'This setup code was already used. Ask for a new one.',
    id: 'Kode penyiapan ini sudah dipakai. Minta yang baru.',
    fr: 'Ce code de configuration a déjà servi. Demandez-en un nouveau.',
  },
  'error.ENROLL_CODE_STORE_MISMATCH': {
    en: 'This setup code belongs to another shop.',
    id: 'Kode penyiapan ini milik toko lain.',
    fr: 'Ce code de configuration appartient à une autre boutique.',
  },
  'error.ENROLL_CODE_DEVICE_TAKEN': {
    en: 'This device is already an active till. Revoke it in the Console first.',
    id: 'Perangkat ini sudah menjadi kasir aktif. Cabut dulu di Konsol.',
    fr: 'Cet appareil est déjà une caisse active. Révoquez-le d’abord dans la Console.',
  },
  'error.ENROLL_TICKET_INVALID': {
    en: 'This sign-in is no longer valid. Sign in again.',
    id: 'Proses masuk ini tidak berlaku lagi. Masuk lagi.',
    fr: 'Cette connexion n’est plus valable. Reconnectez-vous.',
  },
  'error.ENROLL_TICKET_EXPIRED': {
    en: 'This sign-in expired (10 minutes). Sign in again.',
    id: 'Proses masuk ini sudah kedaluwarsa (10 menit). Masuk lagi.',
    fr: 'Cette connexion a expiré (10 minutes). Reconnectez-vous.',
  },
  'error.NO_ENROLLABLE_STORE': {
    en: 'Your account has no shop where it can add a till.',
    id: 'Akun Anda tidak punya toko untuk menambah kasir.',
    fr: 'Votre compte n’a aucune boutique où ajouter une caisse.',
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
  'error.WORKSPACE_UNAVAILABLE': {
    en: 'Your workspace does not answer right now. Check the connection and try again.',
    id: 'Ruang kerja Anda sedang tidak merespons. Periksa koneksi lalu coba lagi.',
    fr: 'Votre espace ne répond pas pour le moment. Vérifiez la connexion et réessayez.',
  },

  // Training mode
  'error.TRAINING_DISABLED': {
    en: 'Training mode is off for this store.',
    id: 'Mode latihan nonaktif untuk toko ini.',
    fr: 'Le mode formation est désactivé pour cette boutique.',
  },
  'error.TRAINING_BLOCKED': {
    en: 'Not available in training mode.',
    id: 'Tidak tersedia di mode latihan.',
    fr: 'Indisponible en mode formation.',
  },
  'error.TRAINING_REAL_PAYMENT': {
    en: 'A connected payment terminal never charges in training mode.',
    id: 'Terminal pembayaran yang terhubung tidak pernah menagih di mode latihan.',
    fr: 'Un terminal de paiement connecté n’encaisse jamais en mode formation.',
  },
  'error.TRAINING_STOPPED': {
    en: 'This training session is already over.',
    id: 'Sesi latihan ini sudah selesai.',
    fr: 'Cette session de formation est déjà terminée.',
  },
  'error.TRAINING_UNKNOWN': {
    en: 'Unknown training session.',
    id: 'Sesi latihan tidak dikenal.',
    fr: 'Session de formation inconnue.',
  },

  // Stock
  'error.INSUFFICIENT_STOCK': {
    en: 'Not enough stock. Adjust the stock or allow negative stock in Settings.',
    id: 'Stok tidak cukup. Sesuaikan stok atau izinkan stok minus di Pengaturan.',
    fr: 'Stock insuffisant. Ajustez le stock ou autorisez le stock négatif dans les Réglages.',
  },
  'error.insufficientStockDetail': {
    en: 'Not enough stock for “{item}”: {stock} in stock, {needed} requested. Adjust the stock or allow negative stock in Settings.',
    id: 'Stok “{item}” tidak cukup: tersedia {stock}, diminta {needed}. Sesuaikan stok atau izinkan stok minus di Pengaturan.',
    fr: 'Stock insuffisant pour « {item} » : {stock} en stock, {needed} demandés. Ajustez le stock ou autorisez le stock négatif dans les Réglages.',
  },
  'error.STOCK_NOT_TRACKED': {
    en: 'This item does not track stock.',
    id: 'Stok produk ini tidak dicatat.',
    fr: 'Le stock de cet article n’est pas suivi.',
  },
  'error.STOCK_READONLY': {
    en: 'Stock cannot be edited from the item form: use a stock adjustment.',
    id: 'Stok tidak dapat diubah dari formulir produk: gunakan penyesuaian stok.',
    fr: 'Le stock ne se modifie pas depuis la fiche article : faites un ajustement de stock.',
  },
  'error.INVALID_STOCK': {
    en: 'Invalid stock: {detail}',
    id: 'Stok tidak valid: {detail}',
    fr: 'Stock invalide : {detail}',
  },
  'error.INVALID_UNIT_COST': {
    en: 'Enter a unit cost of at most 4 decimals.',
    id: 'Isi biaya satuan maks. 4 desimal.',
    fr: 'Saisissez un coût unitaire de 4 décimales au plus.',
  },
  'error.COST_UNCHANGED': {
    en: 'This is already the current average cost. Enter a different unit cost.',
    id: 'HPP rata-rata memang sudah segitu. Isi biaya satuan yang berbeda.',
    fr: 'C’est déjà le coût moyen actuel. Saisissez un autre coût unitaire.',
  },
  'error.INVALID_REORDER_RULE': {
    en: 'Invalid reorder level: min and max are whole numbers ≥ 0, min ≤ max.',
    id: 'Batas restok tidak valid: min dan maks bilangan bulat ≥ 0, min ≤ maks.',
    fr: 'Seuil de réassort invalide : min et max entiers positifs, min ≤ max.',
  },
  'error.REORDER_READONLY': {
    en: 'Reorder levels are set in Stock, not on the item sheet.',
    id: 'Batas restok diatur di Stok, bukan di formulir produk.',
    fr: 'Les seuils de réassort se règlent dans Stock, pas sur la fiche article.',
  },
  'error.REPLENISH_SAME_STORE': {
    en: 'A shop cannot restock from itself.',
    id: 'Toko tidak dapat restok dari dirinya sendiri.',
    fr: 'Une boutique ne peut pas se réassortir chez elle-même.',
  },
  'error.REPLENISH_NO_SOURCE': {
    en: 'This shop has no restock source.',
    id: 'Toko ini belum punya sumber restok.',
    fr: 'Cette boutique n’a pas de source de réassort.',
  },

  // Stock documents and shipments
  'error.UNKNOWN_DOCUMENT': { en: 'Document not found.', id: 'Dokumen tidak ditemukan.', fr: 'Document introuvable.' },
  'error.DOCUMENT_FINAL': {
    en: 'This document is final: it can no longer change.',
    id: 'Dokumen ini sudah final: tidak dapat diubah lagi.',
    fr: 'Ce document est définitif : il ne peut plus changer.',
  },
  'error.DOCUMENT_TYPE_LOCKED': {
    en: 'The type of a saved document cannot change. Create a new document.',
    id: 'Jenis dokumen yang sudah disimpan tidak dapat diubah. Buat dokumen baru.',
    fr: 'Le type d’un document enregistré ne peut pas changer. Créez un nouveau document.',
  },
  'error.INVALID_TRANSFER': {
    en: 'A transfer needs two different stores.',
    id: 'Transfer butuh dua toko yang berbeda.',
    fr: 'Un transfert demande deux boutiques différentes.',
  },
  'error.SHIPMENT_ALREADY_SENT': {
    en: 'This shipment was already sent: receive it or cancel it.',
    id: 'Pengiriman ini sudah dikirim: terima atau batalkan.',
    fr: 'Cet envoi est déjà parti : réceptionnez-le ou annulez-le.',
  },
  'error.SHIPMENT_FROZEN': {
    en: 'The lines and stores of a sent shipment cannot change.',
    id: 'Baris dan toko pengiriman yang sudah dikirim tidak dapat diubah.',
    fr: 'Les lignes et les boutiques d’un envoi parti ne peuvent plus changer.',
  },
  'error.SHIPMENT_STORE_MISMATCH': {
    en: 'The origin store of this shipment cannot change. Create a new shipment.',
    id: 'Toko asal pengiriman ini tidak dapat diubah. Buat pengiriman baru.',
    fr: 'La boutique d’origine de cet envoi ne peut pas changer. Créez un nouvel envoi.',
  },

  // Purchases, deliveries and supplier invoices
  'error.UNKNOWN_SUPPLIER': { en: 'Unknown supplier.', id: 'Pemasok tidak dikenal.', fr: 'Fournisseur inconnu.' },
  'error.UNKNOWN_PURCHASE': {
    en: 'Purchase order not found.',
    id: 'Pesanan pembelian (PO) tidak ditemukan.',
    fr: 'Bon de commande introuvable.',
  },
  'error.UNKNOWN_PURCHASE_LINE': {
    en: 'This item is not on the purchase order.',
    id: 'Produk ini tidak ada di PO.',
    fr: 'Cet article n’est pas sur le bon de commande.',
  },
  'error.PURCHASE_SUPPLIER_REQUIRED': {
    en: 'Choose the supplier.',
    id: 'Pilih pemasok.',
    fr: 'Choisissez le fournisseur.',
  },
  'error.PURCHASE_NOT_ORDERED': {
    en: 'This purchase is not ordered yet.',
    id: 'Pembelian ini belum dipesan.',
    fr: 'Cet achat n’est pas encore commandé.',
  },
  'error.PURCHASE_ALREADY_ORDERED': {
    en: 'This purchase is already ordered: it cannot go back to a quote or a draft.',
    id: 'Pembelian ini sudah dipesan: tidak dapat kembali menjadi penawaran atau draf.',
    fr: 'Cet achat est déjà commandé : il ne peut pas redevenir un devis ou un brouillon.',
  },
  'error.PURCHASE_NOT_RECEIVED': {
    en: 'A purchase changes the stock only once received.',
    id: 'Pembelian baru mengubah stok setelah diterima.',
    fr: 'Un achat ne modifie le stock qu’une fois reçu.',
  },
  'error.PURCHASE_FINAL': {
    en: 'This purchase is already received, closed or cancelled.',
    id: 'Pembelian ini sudah diterima, ditutup atau dibatalkan.',
    fr: 'Cet achat est déjà reçu, clos ou annulé.',
  },
  'error.PURCHASE_LINES_LOCKED': {
    en: 'An ordered purchase keeps its lines, store and supplier. Close it and order again.',
    id: 'Baris, toko dan pemasok pembelian yang sudah dipesan tidak berubah. Tutup lalu pesan lagi.',
    fr: 'Un achat commandé garde ses lignes, sa boutique et son fournisseur. Clôturez-le et commandez à nouveau.',
  },
  'error.PURCHASE_HAS_DELIVERIES': {
    en: 'This purchase has deliveries: close it instead of cancelling.',
    id: 'Pembelian ini sudah ada penerimaannya: tutup, jangan dibatalkan.',
    fr: 'Cet achat a des livraisons : clôturez-le au lieu de l’annuler.',
  },
  'error.PURCHASE_STORE_MISMATCH': {
    en: 'Receive the delivery in the store of its purchase order.',
    id: 'Terima barang di toko PO-nya.',
    fr: 'Réceptionnez la livraison dans la boutique de son bon de commande.',
  },
  'error.PURCHASE_SUPPLIER_MISMATCH': {
    en: 'The delivery must come from the supplier of its purchase order.',
    id: 'Barang harus datang dari pemasok PO-nya.',
    fr: 'La livraison doit venir du fournisseur de son bon de commande.',
  },
  'error.PURCHASE_UNIT_MISMATCH': {
    en: 'Receive this item in the unit it was ordered in.',
    id: 'Terima produk ini dalam satuan saat dipesan.',
    fr: 'Réceptionnez cet article dans l’unité commandée.',
  },
  'error.RECEIPT_EXCEEDS_ORDER': {
    en: 'More than 150 % of the ordered quantity: check the delivery.',
    id: 'Lebih dari 150 % jumlah yang dipesan: periksa barang yang datang.',
    fr: 'Plus de 150 % de la quantité commandée : vérifiez la livraison.',
  },
  'error.LANDED_COST_NO_BASIS': {
    en: 'Freight is spread by value: price at least one line, or spread by quantity.',
    id: 'Ongkos kirim dibagi menurut nilai: isi harga minimal satu baris, atau bagi menurut jumlah.',
    fr: 'Les frais de port sont répartis selon la valeur : donnez un prix à au moins une ligne, ou répartissez selon la quantité.',
  },
  'error.UNKNOWN_RECEIPT': {
    en: 'Received delivery not found.',
    id: 'Penerimaan barang tidak ditemukan.',
    fr: 'Réception introuvable.',
  },
  'error.RECEIPT_ALREADY_INVOICED': {
    en: 'This delivery is already on another invoice.',
    id: 'Penerimaan ini sudah ada di faktur lain.',
    fr: 'Cette livraison figure déjà sur une autre facture.',
  },
  'error.UNKNOWN_INVOICE': {
    en: 'Supplier invoice not found.',
    id: 'Faktur pemasok tidak ditemukan.',
    fr: 'Facture fournisseur introuvable.',
  },
  'error.INVOICE_DUPLICATE': {
    en: 'This invoice number is already recorded for this supplier.',
    id: 'Nomor faktur ini sudah tercatat untuk pemasok ini.',
    fr: 'Ce numéro de facture est déjà enregistré pour ce fournisseur.',
  },
  'error.INVOICE_LOCKED': {
    en: 'An approved invoice can no longer change: cancel it while nothing is paid.',
    id: 'Faktur yang disetujui tidak dapat diubah lagi: batalkan selama belum dibayar.',
    fr: 'Une facture approuvée ne peut plus changer : annulez-la tant que rien n’est payé.',
  },
  'error.INVOICE_HAS_PAYMENTS': {
    en: 'This invoice has payments: it cannot be cancelled.',
    id: 'Faktur ini sudah ada pembayarannya: tidak dapat dibatalkan.',
    fr: 'Cette facture a des paiements : elle ne peut pas être annulée.',
  },
  'error.INVOICE_NOT_APPROVED': {
    en: 'Approve this invoice before paying it.',
    id: 'Setujui faktur ini sebelum dibayar.',
    fr: 'Approuvez cette facture avant de la payer.',
  },
  'error.PAYABLE_SUPPLIER_MISMATCH': {
    en: 'This document belongs to another supplier.',
    id: 'Dokumen ini milik pemasok lain.',
    fr: 'Ce document appartient à un autre fournisseur.',
  },
  'error.PAYMENT_EXCEEDS_PAYABLE': {
    en: 'The payment exceeds what is left to pay on the invoice.',
    id: 'Pembayaran melebihi sisa tagihan faktur.',
    fr: 'Le paiement dépasse ce qui reste à payer sur la facture.',
  },

  // Production orders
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
  'error.PRODUCTION_CYCLE': {
    en: 'An item cannot be used to produce itself.',
    id: 'Produk tidak dapat dipakai untuk memproduksi dirinya sendiri.',
    fr: 'Un article ne peut pas servir à se produire lui-même.',
  },

  // Serial numbers
  'error.SERIALS_REQUIRED': {
    en: 'This item is tracked by serial number: list one per unit.',
    id: 'Produk ini dicatat per nomor seri: isi satu per unit.',
    fr: 'Cet article est suivi par numéro de série : indiquez-en un par unité.',
  },
  'error.SERIAL_COUNT_MISMATCH': {
    en: 'List exactly one serial number per unit.',
    id: 'Isi tepat satu nomor seri per unit.',
    fr: 'Indiquez exactement un numéro de série par unité.',
  },
  'error.SERIAL_DUPLICATE': {
    en: 'This serial number is already recorded.',
    id: 'Nomor seri ini sudah tercatat.',
    fr: 'Ce numéro de série est déjà enregistré.',
  },
  'error.SERIAL_EXCEEDS_LINE': {
    en: 'More serial numbers than units on the receipt.',
    id: 'Nomor seri lebih banyak daripada unit di struk.',
    fr: 'Plus de numéros de série que d’unités sur le reçu.',
  },
  'error.SERIAL_NOT_AVAILABLE': {
    en: 'This serial number is not in stock in this store.',
    id: 'Nomor seri ini tidak ada di stok toko ini.',
    fr: 'Ce numéro de série n’est pas en stock dans cette boutique.',
  },
  'error.SERIAL_NOT_ON_RECEIPT': {
    en: 'This receipt has no line of this item.',
    id: 'Struk ini tidak punya baris produk ini.',
    fr: 'Ce reçu n’a aucune ligne de cet article.',
  },
  'error.SERIAL_NOT_SOLD_HERE': {
    en: 'This serial number was not sold on the refunded receipt.',
    id: 'Nomor seri ini tidak terjual di struk yang di-refund.',
    fr: 'Ce numéro de série n’a pas été vendu sur le reçu remboursé.',
  },

  // Counts, receptions and stock movements sent by the staff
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
  'error.UNKNOWN_STAFF_COMMAND': {
    en: 'Unknown staff operation. Update the app.',
    id: 'Operasi karyawan tidak dikenal. Perbarui aplikasi.',
    fr: 'Opération d’équipe inconnue. Mettez l’application à jour.',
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

  // Tasks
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
  'error.TASK_OTHER_STAFF': {
    en: 'This task is assigned to another colleague.',
    id: 'Tugas ini diberikan ke rekan lain.',
    fr: 'Cette tâche est confiée à un autre collègue.',
  },
  'error.TASK_REQUIRES_SUBMISSION': {
    en: 'Submit the matching count or reception to finish this task.',
    id: 'Kirim hitungan atau penerimaan yang sesuai untuk menyelesaikan tugas ini.',
    fr: 'Envoyez le comptage ou la réception correspondante pour terminer cette tâche.',
  },

  // Transfers between stores
  'error.SAME_STORE': {
    en: 'A transfer needs two different stores.',
    id: 'Transfer butuh dua toko yang berbeda.',
    fr: 'Un transfert demande deux boutiques différentes.',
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

  // Customers and their accounts
  'error.UNKNOWN_CUSTOMER': { en: 'Unknown customer.', id: 'Pelanggan tidak dikenal.', fr: 'Client inconnu.' },
  'error.CUSTOMER_INACTIVE': {
    en: 'This customer is deactivated.',
    id: 'Pelanggan ini nonaktif.',
    fr: 'Ce client est désactivé.',
  },
  'error.CUSTOMER_REQUIRED': { en: 'Choose a customer.', id: 'Pilih pelanggan.', fr: 'Choisissez un client.' },
  'error.UNKNOWN_ACCOUNT': {
    en: 'This account does not exist.',
    id: 'Akun ini tidak ada.',
    fr: 'Ce compte n’existe pas.',
  },
  'error.ACCOUNT_CLOSED': {
    en: 'This account is closed: it takes no more charges.',
    id: 'Akun ini sudah ditutup: tidak dapat dibebani lagi.',
    fr: 'Ce compte est clôturé : il n’accepte plus de débits.',
  },
  'error.ACCOUNT_STORE_DENIED': {
    en: 'This account is not open to this shop.',
    id: 'Akun ini tidak terbuka untuk toko ini.',
    fr: 'Ce compte n’est pas ouvert à cette boutique.',
  },
  'error.ACCOUNT_CUSTOMER_REQUIRED': {
    en: 'An account payment needs a customer attached to the ticket.',
    id: 'Pembayaran ke akun butuh pelanggan di pesanan.',
    fr: 'Un paiement sur compte demande un client rattaché au ticket.',
  },
  'error.ACCOUNT_LIMIT_EXCEEDED': {
    en: 'Credit limit exceeded: settle, pay part of it, or have a manager raise the limit.',
    id: 'Batas kredit terlampaui: lunasi, bayar sebagian, atau minta manajer menaikkan batas.',
    fr: 'Plafond de crédit dépassé : réglez, payez une partie, ou faites relever le plafond par un responsable.',
  },
  'error.ACCOUNT_NOT_SETTLED': {
    en: 'The account is not settled: settle it, return the guarantee or move the balance.',
    id: 'Akun belum lunas: lunasi, kembalikan jaminan atau pindahkan saldonya.',
    fr: 'Le compte n’est pas soldé : réglez-le, rendez la garantie ou déplacez le solde.',
  },
  'error.ACCOUNT_POST_EXISTS': {
    en: 'A charge with this reference was already posted to this account for another amount.',
    id: 'Tagihan dengan referensi ini sudah dibukukan ke akun ini dengan nominal lain.',
    fr: 'Un débit avec cette référence existe déjà sur ce compte pour un autre montant.',
  },
  'error.ACCOUNT_TRANSFER_SAME': {
    en: 'Choose an account other than the original one.',
    id: 'Pilih akun selain akun asal.',
    fr: 'Choisissez un autre compte que celui d’origine.',
  },
  'error.ACCOUNT_PARENT_CYCLE': {
    en: 'An account cannot be the master of its own group.',
    id: 'Akun tidak dapat menjadi induk grupnya sendiri.',
    fr: 'Un compte ne peut pas être le principal de son propre groupe.',
  },
  'error.ACCOUNT_PARENT_INVALID': {
    en: 'This group is not possible: one level only, folios, agents or companies, and the shops of the master account.',
    id: 'Grup ini tidak dapat dibuat: hanya satu tingkat, folio, agen atau perusahaan, dan toko dari akun induk.',
    fr: 'Ce groupe est impossible : un seul niveau, des folios, agents ou sociétés, et les boutiques du compte principal.',
  },
  'error.ACCOUNT_REFUND_EXCEEDS_CHARGE': {
    en: 'The refund to the account exceeds what this sale charged to the customer account.',
    id: 'Refund ke akun melebihi yang dibebankan penjualan ini ke akun pelanggan.',
    fr: 'Le remboursement sur le compte dépasse ce que cette vente y avait porté.',
  },
  'error.ACCOUNT_SETTLEMENT_METHOD': {
    en: 'An account is settled by cash, card, transfer or QRIS, not with another account payment.',
    id: 'Akun dilunasi dengan tunai, kartu, transfer atau QRIS, bukan dengan pembayaran ke akun lain.',
    fr: 'Un compte se règle en espèces, par carte, virement ou QRIS, pas par un autre paiement sur compte.',
  },
  'error.SETTLEMENT_EXISTS': {
    en: 'This settlement is already recorded.',
    id: 'Pelunasan ini sudah tercatat.',
    fr: 'Ce règlement est déjà enregistré.',
  },
  'error.SETTLEMENT_EXCEEDS_BALANCE': {
    en: 'The settlement exceeds the balance this customer owes.',
    id: 'Pelunasan melebihi utang pelanggan ini.',
    fr: 'Le règlement dépasse le solde dû par ce client.',
  },
  'error.ALLOCATION_EXCEEDS_DUE': {
    en: 'This allocation exceeds what the receipt still owes or the amount settled.',
    id: 'Alokasi ini melebihi sisa tagihan struk atau nominal yang dilunasi.',
    fr: 'Cette affectation dépasse ce que le reçu doit encore ou le montant réglé.',
  },

  // Deposits
  'error.UNKNOWN_DEPOSIT': {
    en: 'Deposit not found.',
    id: 'Uang muka (DP) tidak ditemukan.',
    fr: 'Acompte introuvable.',
  },
  'error.UNKNOWN_POLICY': {
    en: 'Deposit policy not found.',
    id: 'Aturan uang muka tidak ditemukan.',
    fr: 'Règle d’acompte introuvable.',
  },
  'error.DEPOSIT_REQUIRED': {
    en: 'The policy of this order requires a deposit.',
    id: 'Aturan pesanan ini mewajibkan uang muka.',
    fr: 'La règle de cette commande exige un acompte.',
  },
  'error.DEPOSIT_EXCEEDS_TOTAL': {
    en: 'The deposit exceeds the order total.',
    id: 'Uang muka melebihi total pesanan.',
    fr: 'L’acompte dépasse le total de la commande.',
  },
  'error.DEPOSIT_INSUFFICIENT': {
    en: 'This deposit does not cover this amount (already used or given back).',
    id: 'Uang muka ini tidak mencukupi nominal itu (sudah dipakai atau dikembalikan).',
    fr: 'Cet acompte ne couvre pas ce montant (déjà utilisé ou rendu).',
  },
  'error.DEPOSIT_CUSTOMER_MISMATCH': {
    en: 'This deposit belongs to another customer.',
    id: 'Uang muka ini milik pelanggan lain.',
    fr: 'Cet acompte appartient à un autre client.',
  },
  'error.DEPOSIT_ENGAGEMENT_MISMATCH': {
    en: 'This deposit is held for another order.',
    id: 'Uang muka ini untuk pesanan lain.',
    fr: 'Cet acompte est retenu pour une autre commande.',
  },
  'error.DEPOSIT_REFUND_EXCEEDS_USE': {
    en: 'The refund to the deposit exceeds what the sale took from it.',
    id: 'Pengembalian ke uang muka melebihi yang dipakai penjualan ini.',
    fr: 'Le remboursement sur l’acompte dépasse ce que la vente y avait pris.',
  },
  'error.POLICY_FORBIDS_REFUND': {
    en: 'The policy of this order keeps the deposit: a manager can override it.',
    id: 'Menurut aturan pesanan ini uang muka hangus: manajer dapat mengecualikannya.',
    fr: 'La règle de cette commande conserve l’acompte : un responsable peut y déroger.',
  },
  'error.POLICY_FORBIDS_KEEP': {
    en: 'The policy of this order refunds the deposit: a manager can override it.',
    id: 'Menurut aturan pesanan ini uang muka dikembalikan: manajer dapat mengecualikannya.',
    fr: 'La règle de cette commande rembourse l’acompte : un responsable peut y déroger.',
  },
  'error.VALUE_PAYMENT_METHOD': {
    en: 'Money held for a customer is never paid or given back through an account.',
    id: 'Uang titipan pelanggan tidak pernah dibayar atau dikembalikan lewat akun.',
    fr: 'L’argent détenu pour un client ne se paie ni ne se rend jamais par un compte.',
  },
  'error.VALUE_RECEIPT_EXISTS': {
    en: 'This record already exists.',
    id: 'Catatan ini sudah ada.',
    fr: 'Cet enregistrement existe déjà.',
  },

  // Customer orders
  'error.ORDERS_DISABLED': {
    en: 'Orders are not enabled in this shop.',
    id: 'Pesanan tidak aktif di toko ini.',
    fr: 'Les commandes ne sont pas activées dans cette boutique.',
  },
  'error.UNKNOWN_ENGAGEMENT': { en: 'Order not found.', id: 'Pesanan tidak ditemukan.', fr: 'Commande introuvable.' },
  'error.ENGAGEMENT_CLOSED': {
    en: 'This order was already picked up or cancelled.',
    id: 'Pesanan ini sudah diambil atau dibatalkan.',
    fr: 'Cette commande a déjà été retirée ou annulée.',
  },
  'error.ENGAGEMENT_DUE_PAST': {
    en: 'The pickup time must be after the order.',
    id: 'Waktu pengambilan harus setelah pesanan dibuat.',
    fr: 'L’heure de retrait doit suivre la commande.',
  },
  'error.ENGAGEMENT_LINES_LOCKED': {
    en: 'The lines of this order are locked: they are picked up as they were ordered.',
    id: 'Baris pesanan ini terkunci: diambil sesuai yang dipesan.',
    fr: 'Les lignes de cette commande sont verrouillées : elles se retirent comme commandées.',
  },
  'error.ENGAGEMENT_MISMATCH': {
    en: 'This order belongs to another customer or shop.',
    id: 'Pesanan ini milik pelanggan atau toko lain.',
    fr: 'Cette commande appartient à un autre client ou à une autre boutique.',
  },
  'error.ENGAGEMENT_NOT_OVERDUE': {
    en: 'This order is paid, or its deposit is not due yet.',
    id: 'Pesanan ini sudah dibayar, atau uang mukanya belum jatuh tempo.',
    fr: 'Cette commande est payée, ou son acompte n’est pas encore échu.',
  },
  'error.NO_SHOW_TOO_EARLY': {
    en: 'A no-show can only be marked after the pickup time.',
    id: 'Tidak datang hanya dapat ditandai setelah waktu pengambilan.',
    fr: 'Une absence ne se note qu’après l’heure de retrait.',
  },
  'error.SPECIAL_ORDER_DOCUMENT': {
    en: 'This document cannot take this line: a purchase or transfer request of the same shop, still open, with this item.',
    id: 'Dokumen ini tidak dapat memuat baris ini: harus pembelian atau permintaan transfer dari toko yang sama, masih terbuka, dengan produk ini.',
    fr: 'Ce document ne peut pas prendre cette ligne : il faut un achat ou une demande de transfert de la même boutique, encore ouvert, avec cet article.',
  },

  // Prepaid value and cards
  'error.PREPAID_DISABLED': {
    en: 'Prepaid value is not enabled in this shop.',
    id: 'Nilai prabayar tidak aktif di toko ini.',
    fr: 'La valeur prépayée n’est pas activée dans cette boutique.',
  },
  'error.PREPAID_ACCOUNT_REQUIRED': {
    en: 'Pick a customer or enter a card code.',
    id: 'Pilih pelanggan atau masukkan kode kartu.',
    fr: 'Choisissez un client ou saisissez un code de carte.',
  },
  'error.PREPAID_ACCOUNT_DENIED': {
    en: 'This customer is not a member of this prepaid account.',
    id: 'Pelanggan ini bukan anggota akun prabayar ini.',
    fr: 'Ce client n’est pas membre de ce compte prépayé.',
  },
  'error.PREPAID_MEMBERS_LIMIT': {
    en: 'A prepaid account has at most 10 members.',
    id: 'Satu akun prabayar maks. 10 anggota.',
    fr: 'Un compte prépayé compte 10 membres au plus.',
  },
  'error.PREPAID_INSUFFICIENT': {
    en: 'Not enough prepaid balance.',
    id: 'Saldo prabayar tidak cukup.',
    fr: 'Solde prépayé insuffisant.',
  },
  'error.PREPAID_EXPIRED': {
    en: 'This balance has expired.',
    id: 'Saldo ini sudah kedaluwarsa.',
    fr: 'Ce solde a expiré.',
  },
  'error.PREPAID_EXPIRY_INVALID': {
    en: 'The expiry date must be after today.',
    id: 'Tanggal kedaluwarsa harus setelah hari ini.',
    fr: 'La date d’expiration doit être après aujourd’hui.',
  },
  'error.PREPAID_NOTHING_TO_EXPIRE': {
    en: 'No expired balance to record.',
    id: 'Tidak ada saldo kedaluwarsa untuk dicatat.',
    fr: 'Aucun solde expiré à enregistrer.',
  },
  'error.PREPAID_NOT_ELIGIBLE': {
    en: 'This balance or punch card does not apply to these items.',
    id: 'Saldo atau kartu paket ini tidak berlaku untuk produk ini.',
    fr: 'Ce solde ou ce carnet ne s’applique pas à ces articles.',
  },
  'error.PREPAID_ALREADY_USED': {
    en: 'This value was used already: nothing to refund.',
    id: 'Nilai ini sudah dipakai: tidak ada yang dikembalikan.',
    fr: 'Cette valeur a déjà servi : rien à rembourser.',
  },
  'error.INVALID_PREPAID': {
    en: 'Incomplete balance correction.',
    id: 'Koreksi saldo belum lengkap.',
    fr: 'Correction de solde incomplète.',
  },
  'error.UNKNOWN_LOT': {
    en: 'Balance lot not found.',
    id: 'Saldo yang dicari tidak ditemukan.',
    fr: 'Lot de solde introuvable.',
  },
  'error.UNKNOWN_CARD': { en: 'Unknown card.', id: 'Kartu tidak dikenal.', fr: 'Carte inconnue.' },
  'error.INVALID_CODE': {
    en: 'Invalid card code (6 to 16 capital letters or digits).',
    id: 'Kode kartu tidak valid (6 sampai 16 huruf besar atau angka).',
    fr: 'Code de carte invalide (6 à 16 majuscules ou chiffres).',
  },
  'error.CODE_TAKEN': {
    en: 'This card code is already taken.',
    id: 'Kode kartu ini sudah dipakai.',
    fr: 'Ce code de carte est déjà pris.',
  },
  'error.CARD_CODE_CLEAR': {
    en: 'This card code must be sent as its fingerprint: update the till.',
    id: 'Kode kartu ini harus dikirim sebagai sidik kode: perbarui kasir.',
    fr: 'Ce code de carte doit être envoyé sous forme d’empreinte : mettez la caisse à jour.',
  },
  'error.VALUE_ITEM_INVALID': {
    en: 'This value item is set up wrongly or cannot be sold this way.',
    id: 'Produk bernilai ini salah pengaturannya atau tidak dapat dijual dengan cara ini.',
    fr: 'Cet article de valeur est mal réglé ou ne se vend pas ainsi.',
  },
  'error.VALUE_AMOUNT_OUT_OF_RANGE': {
    en: 'The amount of this card is outside its limits.',
    id: 'Nominal kartu ini di luar batasnya.',
    fr: 'Le montant de cette carte est hors de ses limites.',
  },
  'error.OFFLINE_LIMIT_EXCEEDED': {
    en: 'Offline, a bearer card pays at most its limit per receipt. Reconnect first.',
    id: 'Saat offline, kartu tanpa nama hanya membayar sampai batasnya per struk. Sambungkan dulu.',
    fr: 'Hors ligne, une carte au porteur paie au plus sa limite par reçu. Reconnectez-vous d’abord.',
  },

  // Time clock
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
    id: 'Absen ini sudah tercatat.',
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

  // Commissions and the service charge pool
  'error.TEAM_COMMISSION_RULE_INVALID': {
    en: 'This commission rule is not valid (rate above 100 %, tiers not increasing, unknown staff or a start date before the current version).',
    id: 'Aturan komisi ini tidak valid (tarif di atas 100 %, tingkat tidak naik, karyawan tidak dikenal atau tanggal mulai sebelum versi saat ini).',
    fr: 'Cette règle de commission est invalide (taux supérieur à 100 %, paliers non croissants, membre inconnu ou date de début antérieure à la version en cours).',
  },
  'error.TEAM_COMMISSION_OVERLAP': {
    en: 'This period overlaps a validated commission statement.',
    id: 'Periode ini bertumpuk dengan rekap komisi yang sudah divalidasi.',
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
    id: 'Periode uang servis ini tidak valid (hari berurutan, maks. 31 hari, tidak sebelum periode yang sudah divalidasi).',
    fr: 'Cette période de cagnotte est invalide (jours dans l’ordre, 31 jours au plus, jamais avant une période validée).',
  },
  'error.TEAM_POOL_OVERLAP': {
    en: 'This period overlaps a validated service charge pool.',
    id: 'Periode ini bertumpuk dengan uang servis yang sudah divalidasi.',
    fr: 'Cette période chevauche une cagnotte du service validée.',
  },
  'error.TEAM_POOL_EMPTY': {
    en: 'Nothing to share in this period (no service charge or nobody clocked in).',
    id: 'Tidak ada yang dibagi di periode ini (tidak ada biaya layanan atau tidak ada yang absen).',
    fr: 'Rien à partager sur cette période (aucun service facturé ou personne n’a pointé).',
  },
  'error.TEAM_POOL_RETENTION_INVALID': {
    en: 'This retention is not valid (0–10 %, and the retentions never take the whole pot).',
    id: 'Potongan ini tidak valid (0–10 %, dan potongan tidak pernah mengambil seluruh uang servis).',
    fr: 'Cette retenue est invalide (0–10 %, et les retenues ne prennent jamais toute la cagnotte).',
  },
  'error.TEAM_POOL_STALE': {
    en: 'Sales, punches or pools changed since the preview: preview again.',
    id: 'Penjualan, absen atau uang servis berubah sejak pratinjau: buat pratinjau lagi.',
    fr: 'Des ventes, des pointages ou des cagnottes ont changé depuis l’aperçu : refaites l’aperçu.',
  },
  'error.TEAM_POOL_PRESET_PENDING': {
    en: 'This preset is still to be validated: use the Restaurant preset.',
    id: 'Preset ini belum divalidasi: gunakan preset Restoran.',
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

  // Reports
  'error.INVALID_FILTER': {
    en: 'The report filters are invalid.',
    id: 'Filter laporan tidak valid.',
    fr: 'Les filtres du rapport sont invalides.',
  },
  'error.INVALID_TIMEZONE': {
    en: 'Invalid report time zone.',
    id: 'Zona waktu laporan tidak valid.',
    fr: 'Fuseau horaire du rapport invalide.',
  },
  'error.INVALID_REPORT_AMOUNT': {
    en: 'A report amount is invalid.',
    id: 'Ada nominal laporan yang tidak valid.',
    fr: 'Un montant du rapport est invalide.',
  },
  'error.INVALID_REPORT_DATE': {
    en: 'A sale in the report has an invalid date.',
    id: 'Ada penjualan di laporan dengan tanggal tidak valid.',
    fr: 'Une vente du rapport a une date invalide.',
  },
  'error.INVALID_REPORT_QUANTITY': {
    en: 'A receipt quantity in the report is invalid.',
    id: 'Ada jumlah struk di laporan yang tidak valid.',
    fr: 'Une quantité de reçu du rapport est invalide.',
  },
  'error.INVALID_REPORT_TYPE': {
    en: 'Unknown financial document type in the report.',
    id: 'Jenis dokumen keuangan tidak dikenal di laporan.',
    fr: 'Type de document financier inconnu dans le rapport.',
  },
  'error.REPORT_OVERFLOW': {
    en: 'A report amount is too large to compute.',
    id: 'Ada nominal laporan yang terlalu besar untuk dihitung.',
    fr: 'Un montant du rapport est trop grand pour être calculé.',
  },

  // Tax months and the tax office's access
  'error.FISCAL_PERIOD_CLOSED': {
    en: 'This month is closed: its declared figures no longer change (a late sale goes to the next month’s regularisation).',
    id: 'Bulan ini sudah ditutup: angka yang dilaporkan tidak berubah lagi (penjualan terlambat masuk ke pembetulan bulan berikutnya).',
    fr: 'Ce mois est clôturé : ses chiffres déclarés ne changent plus (une vente tardive passe à la régularisation du mois suivant).',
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

  // Menu import, configuration files and the archive of a previous till
  'error.IMPORT_AI_UNAVAILABLE': {
    en: 'Menu import is not enabled on this instance.',
    id: 'Impor menu tidak aktif di instans ini.',
    fr: 'L’import de menu n’est pas activé sur cette instance.',
  },
  'error.IMPORT_QUOTA_REACHED': {
    en: 'This month’s import quota is used up.',
    id: 'Kuota impor bulan ini sudah habis.',
    fr: 'Le quota d’import de ce mois est épuisé.',
  },
  'error.IMPORT_TOO_MANY_PAGES': {
    en: 'Too many pages for one import.',
    id: 'Terlalu banyak halaman untuk satu impor.',
    fr: 'Trop de pages pour un seul import.',
  },
  'error.IMPORT_JOB_SENT': {
    en: 'This import was already sent.',
    id: 'Impor ini sudah dikirim.',
    fr: 'Cet import a déjà été envoyé.',
  },
  'error.IMPORT_JOB_UNKNOWN': {
    en: 'This import no longer exists (kept 30 days).',
    id: 'Impor ini sudah tidak ada (disimpan 30 hari).',
    fr: 'Cet import n’existe plus (conservé 30 jours).',
  },
  'error.IMPORT_TIMEOUT': {
    en: 'Reading took too long. Try again.',
    id: 'Pembacaan terlalu lama. Coba lagi.',
    fr: 'La lecture a pris trop de temps. Réessayez.',
  },
  'error.IMPORT_EXTRACTION_FAILED': {
    en: 'The menu could not be read. Try a clearer photo.',
    id: 'Menu tidak dapat dibaca. Coba foto yang lebih jelas.',
    fr: 'Le menu n’a pas pu être lu. Essayez une photo plus nette.',
  },
  'error.IMPORT_DRAFT_INVALID': {
    en: 'The imported menu draft is invalid. Check the lines marked in red.',
    id: 'Draf menu yang diimpor tidak valid. Periksa baris bertanda merah.',
    fr: 'Le brouillon du menu importé est invalide. Vérifiez les lignes marquées en rouge.',
  },
  'error.IMPORT_NAME_MISSING': {
    en: 'The item has no name.',
    id: 'Produk ini tidak punya nama.',
    fr: 'L’article n’a pas de nom.',
  },
  'error.IMPORT_PRICE_UNREADABLE': {
    en: 'Price unreadable. Enter it.',
    id: 'Harga tidak terbaca. Isi sendiri.',
    fr: 'Prix illisible. Saisissez-le.',
  },
  'error.IMPORT_FOREIGN_CURRENCY': {
    en: 'Price is not in rupiah, line skipped.',
    id: 'Harga bukan dalam rupiah, baris dilewati.',
    fr: 'Prix hors roupie, ligne ignorée.',
  },
  'error.CONFIG_INVALID': {
    en: 'This file is not a valid Tobrena configuration.',
    id: 'File ini bukan konfigurasi Tobrena yang valid.',
    fr: 'Ce fichier n’est pas une configuration Tobrena valide.',
  },
  'error.CONFIG_VERSION_UNSUPPORTED': {
    en: 'This configuration file comes from a newer version: update Tobrena first.',
    id: 'File konfigurasi ini dari versi yang lebih baru: perbarui Tobrena dulu.',
    fr: 'Ce fichier de configuration vient d’une version plus récente : mettez d’abord Tobrena à jour.',
  },
  'error.INVALID_ARCHIVE': {
    en: 'Inconsistent archived receipt (lines, taxes or payments).',
    id: 'Struk arsip tidak konsisten (baris, pajak atau pembayaran).',
    fr: 'Reçu archivé incohérent (lignes, taxes ou paiements).',
  },
  'error.ARCHIVE_PAYMENT_MISMATCH': {
    en: 'Archived receipt payments must match its total exactly.',
    id: 'Pembayaran struk arsip harus sama persis dengan totalnya.',
    fr: 'Les paiements d’un reçu archivé doivent égaler exactement son total.',
  },

  // Photos and files on the server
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
  'error.MEDIA_TOO_LARGE': { en: 'The file exceeds 1 MB.', id: 'File melebihi 1 MB.', fr: 'Le fichier dépasse 1 Mo.' },
  'error.MEDIA_TYPE_UNSUPPORTED': {
    en: 'Invalid PDF or file type not allowed here.',
    id: 'PDF tidak valid atau jenis file tidak diizinkan di sini.',
    fr: 'PDF invalide ou type de fichier non autorisé ici.',
  },

  // Receipts sent by e-mail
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

  // The local network between tills
  'error.RELAY_UNREACHABLE': {
    en: 'The relay till does not answer. Nothing was saved; try again.',
    id: 'Kasir relay tidak merespons. Tidak ada yang disimpan; coba lagi.',
    fr: 'La caisse relais ne répond pas. Rien n’a été enregistré ; réessayez.',
  },
  'error.RELAY_UNAUTHORIZED': {
    en: 'This till is not registered with the relay till. Connect it to the server once.',
    id: 'Kasir ini belum terdaftar di kasir relay. Hubungkan sekali ke server.',
    fr: 'Cette caisse n’est pas inscrite auprès de la caisse relais. Connectez-la une fois au serveur.',
  },
  'error.RELAY_UNSUPPORTED': {
    en: 'This device cannot join the local relay. Update the app.',
    id: 'Perangkat ini tidak dapat ikut relay lokal. Perbarui aplikasi.',
    fr: 'Cet appareil ne peut pas rejoindre le relais local. Mettez l’application à jour.',
  },
  'error.RELAY_GAP': {
    en: 'This till missed some operations: it is catching up. Try again in a moment.',
    id: 'Kasir ini tertinggal beberapa operasi: sedang menyusul. Coba lagi sebentar.',
    fr: 'Cette caisse a manqué des opérations : elle se met à jour. Réessayez dans un instant.',
  },
  'error.RELAY_TYPE_FORBIDDEN': {
    en: 'This operation does not go through the relay till. Try again when the server is reachable.',
    id: 'Operasi ini tidak lewat kasir relay. Coba lagi saat server terhubung.',
    fr: 'Cette opération ne passe pas par la caisse relais. Réessayez quand le serveur est joignable.',
  },
  'error.RELAY_STORAGE_FAILED': {
    en: 'The relay till could not save this operation. Nothing was saved; try again.',
    id: 'Kasir relay gagal menyimpan operasi ini. Tidak ada yang disimpan; coba lagi.',
    fr: 'La caisse relais n’a pas pu enregistrer cette opération. Rien n’a été enregistré ; réessayez.',
  },
  'error.RELAY_DEVICE_INVALID': {
    en: 'This device is not an active till of the shop. Choose another one as relay.',
    id: 'Perangkat ini bukan kasir aktif toko ini. Pilih yang lain sebagai relay.',
    fr: 'Cet appareil n’est pas une caisse active de la boutique. Choisissez-en un autre comme relais.',
  },
  'error.RELAY_KEY_INVALID': {
    en: 'The relay key of this till is not valid. Update the app, then connect it to the server again.',
    id: 'Kunci relay kasir ini tidak valid. Perbarui aplikasi, lalu hubungkan lagi ke server.',
    fr: 'La clé relais de cette caisse est invalide. Mettez l’application à jour, puis reconnectez-la au serveur.',
  },
  'error.COMMAND_CONFLICT': {
    en: 'This operation was already recorded with other content. Sync the till.',
    id: 'Operasi ini sudah tercatat dengan isi lain. Sinkronkan kasir.',
    fr: 'Cette opération est déjà enregistrée avec un autre contenu. Synchronisez la caisse.',
  },
  'error.INVALID_COMMAND': {
    en: 'Invalid operation. Update the app.',
    id: 'Operasi tidak valid. Perbarui aplikasi.',
    fr: 'Opération invalide. Mettez l’application à jour.',
  },
  'error.CARRIED_TYPE_FORBIDDEN': {
    en: 'A till cannot send this operation for another till. Connect the other till to the server.',
    id: 'Kasir tidak dapat mengirim operasi ini untuk kasir lain. Hubungkan kasir itu ke server.',
    fr: 'Une caisse ne peut pas envoyer cette opération pour une autre. Connectez l’autre caisse au serveur.',
  },
  'error.CARRIED_GRANT_INVALID': {
    en: 'The authorisation of this operation is not valid. Send it from its own till.',
    id: 'Otorisasi operasi ini tidak valid. Kirim dari kasirnya sendiri.',
    fr: 'L’autorisation de cette opération est invalide. Envoyez-la depuis sa propre caisse.',
  },

  // Requests that the server turns away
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

  // API keys and webhooks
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
