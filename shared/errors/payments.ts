import type { TextRows } from '../core/texts.ts'

/** Payments at a provider, and their proofs. */
export const payments = {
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
  'error.PAYMENT_TABLE_CHARGED': {
    en: 'This table is being charged at another till, or has just been. Take no second payment: if that till is off, try again in two minutes.',
    id: 'Meja ini sedang ditagih di kasir lain, atau baru saja dibayar. Jangan terima pembayaran kedua: jika perangkat kasir itu mati, coba lagi setelah dua menit.',
    fr: 'Cette table est en cours d’encaissement sur une autre caisse, ou vient de l’être. Ne prenez pas de second paiement : si cette caisse est éteinte, réessayez dans deux minutes.',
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
    id: 'Tag bukti tidak dikenal di toko ini.',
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
    id: 'Server ini belum bisa menyimpan kunci penyedia pembayaran. Hubungi pengelola server.',
    fr: 'Ce serveur ne peut pas encore garder les clés du prestataire de paiement. Contactez la personne qui gère le serveur.',
  },
  'error.PSP_SIGNATURE_INVALID': {
    en: 'Invalid provider signature.',
    id: 'Tanda tangan penyedia tidak valid.',
    fr: 'Signature du prestataire invalide.',
  },
} satisfies TextRows
