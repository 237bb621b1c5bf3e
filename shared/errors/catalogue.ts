import type { TextRows } from '../core/texts.ts'

/** Items, prices, promotions and what is sold out. */
export const catalogue = {
  'error.UNKNOWN_ITEM': {
    en: 'Item not found or unavailable.',
    id: 'Produk tidak ditemukan atau tidak tersedia.',
    fr: 'Article introuvable ou indisponible.',
  },
  'error.DELETED_MEANWHILE': {
    en: 'Somebody deleted this while you were editing it: nothing was saved.',
    id: 'Data ini dihapus orang lain saat Anda mengeditnya: tidak ada yang disimpan.',
    fr: 'Quelqu’un a supprimé cet élément pendant que vous le modifiiez : rien n’a été enregistré.',
  },
  'error.INVALID_ITEM': {
    en: 'An item with a free price cannot have variants.',
    id: 'Produk dengan harga bebas tidak dapat punya varian.',
    fr: 'Un article à prix libre ne peut pas avoir de variantes.',
  },
  'error.CATALOG_ITEM_MISSING': {
    en: 'An item of this sale is missing from the catalogue that priced it.',
    id: 'Salah satu produk penjualan ini tidak ada di katalog yang menentukan harganya.',
    fr: 'Un article de cette vente manque au catalogue qui en a fixé les prix.',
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
  'error.UNKNOWN_UNIT': {
    en: 'This unit does not exist for this item.',
    id: 'Satuan ini tidak ada untuk produk ini.',
    fr: 'Cette unité n’existe pas pour cet article.',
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
  'error.BASE_UNIT_LOCKED': {
    en: 'Bring the stock to 0 in every store before changing the base unit.',
    id: 'Jadikan stok 0 di semua toko sebelum mengganti satuan dasar.',
    fr: 'Ramenez le stock à 0 dans chaque boutique avant de changer l’unité de base.',
  },
  'error.BARCODE_TAKEN': {
    en: 'Barcode already used in the catalog: {detail}. Generate again to get a new code.',
    id: 'Barcode sudah dipakai di katalog: {detail}. Buat ulang untuk mendapat kode baru.',
    fr: 'Code-barres déjà utilisé dans le catalogue : {detail}. Générez à nouveau pour obtenir un autre code.',
  },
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
  'error.UNKNOWN_MODIFIER': {
    en: 'This add-on does not belong to this item.',
    id: 'Tambahan ini bukan untuk produk ini.',
    fr: 'Ce supplément n’appartient pas à cet article.',
  },
  'error.MODIFIER_REQUIRED': {
    en: 'Choose the required options of this item.',
    id: 'Tentukan pilihan wajib produk ini.',
    fr: 'Choisissez les options obligatoires de cet article.',
  },
  'error.MODIFIER_LIMIT': {
    en: 'Too many options chosen in one group.',
    id: 'Terlalu banyak pilihan dalam satu grup.',
    fr: 'Trop d’options choisies dans un même groupe.',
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
  'error.AVAILABILITY_INVALID_UNTIL': {
    en: 'Choose an end for the pause within the next 7 days.',
    id: 'Pilih waktu dalam 7 hari ke depan.',
    fr: 'Choisissez une fin de pause dans les 7 prochains jours.',
  },
  'error.PORTIONS_INVALID': {
    en: 'Portions left must be a whole number (0 = sold out, empty = unlimited).',
    id: 'Sisa porsi harus bilangan bulat (0 = habis, kosong = tanpa batas).',
    fr: 'Les portions restantes doivent être un nombre entier (0 = épuisé, vide = illimité).',
  },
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
  'error.STOCK_READONLY': {
    en: 'Stock cannot be edited from the item form: use a stock adjustment.',
    id: 'Stok tidak dapat diubah dari formulir produk: gunakan penyesuaian stok.',
    fr: 'Le stock ne se modifie pas depuis la fiche article : faites un ajustement de stock.',
  },
  'error.REORDER_READONLY': {
    en: 'Reorder levels are set in Stock, not on the item sheet.',
    id: 'Batas restok diatur di Stok, bukan di formulir produk.',
    fr: 'Les seuils de réassort se règlent dans Stock, pas sur la fiche article.',
  },
  'error.VALUE_ITEM_INVALID': {
    en: 'This value item is set up wrongly or cannot be sold this way.',
    id: 'Produk prabayar ini salah pengaturannya, atau tidak dapat dijual dengan cara ini.',
    fr: 'Cet article de valeur est mal réglé ou ne se vend pas ainsi.',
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
    id: 'Pilihan ini sudah ada di grup lain.',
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
  'error.INVALID_TAX': {
    en: 'Only an order tax applies to chosen tax classes or stores.',
    id: 'Hanya pajak pesanan yang berlaku per kelas pajak atau toko.',
    fr: 'Seule une taxe de commande vise des classes fiscales ou des boutiques.',
  },
  'error.TAX_CLASS_UNKNOWN': {
    en: 'Unknown tax class.',
    id: 'Kelas pajak tidak dikenal.',
    fr: 'Classe fiscale inconnue.',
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
} satisfies TextRows
