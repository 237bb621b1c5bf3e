import type { TextRows } from '../core/texts.ts'

/** Payments at a provider, and their proofs. */
export const payments = {
  'error.INVALID_INTEGER': {
    en: 'Enter a whole number.',
    id: 'Isi bilangan bulat.',
    fr: 'Saisissez un nombre entier.',
  },
  'error.INVALID_BODY': {
    en: 'The data sent is incomplete. Update the app.',
    id: 'Data yang dikirim tidak lengkap. Perbarui aplikasi.',
    fr: 'Les données envoyées sont incomplètes. Mettez l’application à jour.',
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
  'error.REFUND_EXCEEDS_PAYMENT': {
    en: 'The refund exceeds what is left of the payment.',
    id: 'Refund melebihi sisa pembayaran.',
    fr: 'Le remboursement dépasse ce qui reste du paiement.',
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
  'error.PAYMENT_SUBJECT_REQUIRED': {
    en: 'A payment must name its ticket or sale.',
    id: 'Pembayaran harus menyebut pesanan atau penjualannya.',
    fr: 'Un paiement doit indiquer son ticket ou sa vente.',
  },
  'error.PAYMENT_NOT_CANCELLABLE': {
    en: 'The provider already decided this payment; it cannot be cancelled.',
    id: 'Penyedia sudah memutuskan pembayaran ini; tidak dapat dibatalkan.',
    fr: 'Le prestataire a déjà tranché ce paiement ; il ne peut pas être annulé.',
  },
  'error.PSP_METHOD_NOT_PSP': {
    en: 'This payment method is not settled by a payment provider.',
    id: 'Metode pembayaran ini tidak lewat penyedia pembayaran.',
    fr: 'Ce mode de paiement ne passe pas par un prestataire.',
  },
  'error.PSP_PROVIDER_REFUSED': {
    en: 'The payment provider refused to create the QR.',
    id: 'Penyedia pembayaran menolak membuat QR.',
    fr: 'Le prestataire de paiement a refusé de créer le QR.',
  },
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
} satisfies TextRows
