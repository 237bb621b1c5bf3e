import type { TextRows } from '../core/texts.ts'

/** Customer accounts, prepaid value, deposits and orders. */
export const accounts = {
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
  'error.SETTLEMENT_TAKEN_BACK': {
    en: 'Not so much is left of this payment: a part of it was taken back already.',
    id: 'Sisa pembayaran ini tidak sebanyak itu: sebagian sudah dibatalkan.',
    fr: 'Il ne reste pas autant de ce paiement : une partie en a déjà été annulée.',
  },
  'error.ALLOCATION_EXCEEDS_DUE': {
    en: 'This allocation exceeds what the receipt still owes or the amount settled.',
    id: 'Alokasi ini melebihi sisa tagihan struk atau nominal yang dilunasi.',
    fr: 'Cette affectation dépasse ce que le reçu doit encore ou le montant réglé.',
  },
  'error.DEPOSIT_REQUIRED': {
    en: 'The policy of this order requires a deposit.',
    id: 'Ketentuan pesanan ini mewajibkan uang muka.',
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
    id: 'Menurut ketentuan pesanan ini uang muka hangus: manajer dapat mengecualikannya.',
    fr: 'La règle de cette commande conserve l’acompte : un responsable peut y déroger.',
  },
  'error.POLICY_FORBIDS_KEEP': {
    en: 'The policy of this order refunds the deposit: a manager can override it.',
    id: 'Menurut ketentuan pesanan ini uang muka dikembalikan: manajer dapat mengecualikannya.',
    fr: 'La règle de cette commande rembourse l’acompte : un responsable peut y déroger.',
  },
  'error.VALUE_RECEIPT_EXISTS': {
    en: 'This record already exists.',
    id: 'Catatan ini sudah ada.',
    fr: 'Cet enregistrement existe déjà.',
  },
  'error.ORDERS_DISABLED': {
    en: 'Orders are not enabled in this shop.',
    id: 'Pesanan tidak aktif di toko ini.',
    fr: 'Les commandes ne sont pas activées dans cette boutique.',
  },
  'error.ENGAGEMENT_CLOSED': {
    en: 'This order was already picked up or cancelled.',
    id: 'Pesanan ini sudah diambil atau dibatalkan.',
    fr: 'Cette commande a déjà été retirée ou annulée.',
  },
  'error.ENGAGEMENT_DUE_PAST': {
    en: 'The pickup time must be after the order.',
    id: 'Waktu pengambilan sudah lewat. Pilih waktu lain.',
    fr: 'L’heure de retrait est déjà passée. Choisissez-en une autre.',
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
    id: 'Pesanan baru bisa ditandai tidak diambil setelah waktu pengambilannya.',
    fr: 'Une commande ne se marque « non retirée » qu’après l’heure de retrait.',
  },
  'error.SPECIAL_ORDER_DOCUMENT': {
    en: 'This document cannot take this line: a purchase or transfer request of the same shop, still open, with this item.',
    id: 'Dokumen ini tidak dapat memuat baris ini: harus pembelian atau permintaan transfer dari toko yang sama, masih terbuka, dengan produk ini.',
    fr: 'Ce document ne peut pas prendre cette ligne : il faut un achat ou une demande de transfert de la même boutique, encore ouvert, avec cet article.',
  },
  'error.PREPAID_DISABLED': {
    en: 'Prepaid value is not enabled in this shop.',
    id: 'Kartu atau saldo ini belum diaktifkan di Pengaturan › Nilai prabayar.',
    fr: 'Cette carte ou ce solde n’est pas encore activé dans Réglages › Valeur prépayée.',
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
    fr: 'Solde introuvable.',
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
    id: 'Versi aplikasi di kasir ini sudah usang untuk kode kartu. Perbarui aplikasinya.',
    fr: 'L’application de cette caisse est trop ancienne pour les codes de carte. Mettez-la à jour.',
  },
  'error.VALUE_AMOUNT_OUT_OF_RANGE': {
    en: 'The amount of this card is outside its limits.',
    id: 'Nominal kartu ini di luar batasnya.',
    fr: 'Le montant de cette carte est hors de ses limites.',
  },
  'error.UNKNOWN_POLICY': {
    en: 'Deposit policy not found.',
    id: 'Ketentuan pembatalan tidak ditemukan.',
    fr: 'Règle d’acompte introuvable.',
  },
  'error.OFFLINE_LIMIT_EXCEEDED': {
    en: 'Offline, a bearer card pays at most its limit per receipt. Reconnect first.',
    id: 'Saat offline, kartu tanpa nama hanya membayar sampai batasnya per struk. Sambungkan dulu.',
    fr: 'Hors ligne, une carte au porteur paie au plus sa limite par reçu. Reconnectez-vous d’abord.',
  },
} satisfies TextRows
