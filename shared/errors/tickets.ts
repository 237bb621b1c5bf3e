import type { TextRows } from '../core/texts.ts'

/** Open tickets, their parts and the kitchen. */
export const tickets = {
  'error.INVALID_REASON': {
    en: 'This reason is not valid here. Choose one from the list.',
    id: 'Alasan ini tidak berlaku di sini. Pilih dari daftar.',
    fr: 'Ce motif n’est pas valable ici. Choisissez-en un dans la liste.',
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
    id: 'Uang ini sudah dikembalikan.',
    fr: 'Cet argent a déjà été rendu.',
  },
  'error.SPLIT_PART_INVALID': {
    en: 'Invalid bill part: an item is not on the receipt or more than was sold is split.',
    id: 'Bagian tagihan tidak valid: ada produk yang tidak ada di struk atau dibagi melebihi yang terjual.',
    fr: 'Part d’addition invalide : un article n’est pas sur le reçu ou la quantité partagée dépasse la vente.',
  },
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
    fr: 'Une addition a été remise : rouvrez-la d’abord pour fusionner ou diviser le ticket.',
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
    fr: 'Retirez la remise à montant fixe avant de diviser le ticket.',
  },
  'error.UNKNOWN_KITCHEN_COMMAND': {
    en: 'Unknown kitchen operation.',
    id: 'Data dapur tidak dikenal.',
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
} satisfies TextRows
