import type { TextRows } from '../../shared/core/texts.ts'

/** Who may do what: rights, roles, what is refused, and what a manager approves. */
export const access = {
  // Rights, as the roles editor lists them
  'permission.sale.complete': { en: 'Take a payment', id: 'Terima pembayaran', fr: 'Encaisser une vente' },
  'permission.sale.complete.help': {
    en: 'Complete a sale and take the payment.',
    id: 'Menyelesaikan penjualan dan menerima pembayaran.',
    fr: 'Terminer une vente et prendre le paiement.',
  },
  'permission.receipt.send': { en: 'Send a receipt', id: 'Kirim struk', fr: 'Envoyer un reçu' },
  'permission.receipt.send.help': {
    en: 'By email or WhatsApp.',
    id: 'Lewat email atau WhatsApp.',
    fr: 'Par e-mail ou WhatsApp.',
  },
  'permission.sale.refund': { en: 'Refund', id: 'Kembalikan dana', fr: 'Rembourser' },
  'permission.sale.refund.help': {
    en: 'Refund a sale.',
    id: 'Mengembalikan dana penjualan.',
    fr: 'Rembourser une vente.',
  },
  'permission.print.reprint': {
    en: 'Reprint (traced copy, no PIN)',
    id: 'Cetak ulang (salinan tercatat, tanpa PIN)',
    fr: 'Réimprimer (copie tracée, sans PIN)',
  },
  'permission.price.override': {
    en: 'Type the price of an open-price item',
    id: 'Isi harga produk berharga bebas',
    fr: 'Saisir le prix d’un article à prix libre',
  },
  'permission.price.override.help': {
    en: 'Never for a fixed-price item.',
    id: 'Tidak pernah untuk produk berharga tetap.',
    fr: 'Jamais pour un article à prix fixe.',
  },
  'permission.sales.viewAll': { en: 'See every sale', id: 'Lihat semua penjualan', fr: 'Voir toutes les ventes' },
  'permission.sales.viewAll.help': {
    en: "Without it: one's own sales and those of one's open session, no export.",
    id: 'Tanpa izin ini: hanya penjualan sendiri dan penjualan shift yang sedang dibuka, tanpa ekspor.',
    fr: 'Sans ce droit : ses propres ventes et celles de sa session ouverte, sans export.',
  },
  'permission.shift.manage': {
    en: 'Open and close the till',
    id: 'Buka dan tutup shift',
    fr: 'Ouvrir et clôturer la caisse',
  },
  'permission.shift.manage.help': { en: 'Till sessions.', id: 'Shift kasir.', fr: 'Sessions de caisse.' },
  'permission.cash.move': { en: 'Cash in and out', id: 'Kas masuk dan keluar', fr: 'Entrées et sorties d’espèces' },
  'permission.cash.move.help': {
    en: 'Cash movements of the session.',
    id: 'Uang tunai yang masuk dan keluar selama shift.',
    fr: 'Mouvements d’espèces de la session.',
  },
  'permission.account.settle': { en: 'Settle a tab', id: 'Terima pelunasan', fr: 'Régler une ardoise' },
  'permission.account.settle.help': {
    en: 'Payment of a customer tab.',
    id: 'Menerima pelunasan akun pelanggan.',
    fr: 'Paiement de l’ardoise d’un client.',
  },
  'permission.drawer.open': {
    en: 'Open the drawer (traced, no PIN)',
    id: 'Buka laci (tercatat, tanpa PIN)',
    fr: 'Ouvrir le tiroir (tracé, sans PIN)',
  },
  'permission.shift.viewExpected': {
    en: 'See the expected cash at close',
    id: 'Lihat tunai seharusnya saat tutup shift',
    fr: 'Voir les espèces attendues à la clôture',
  },
  'permission.shift.viewExpected.help': {
    en: 'Otherwise, as the cash close setting says.',
    id: 'Jika tidak, mengikuti pengaturan tutup shift.',
    fr: 'Sinon, selon le réglage de clôture de caisse.',
  },
  'permission.drawer.noSale': {
    en: 'Open the drawer without a sale',
    id: 'Buka laci tanpa penjualan',
    fr: 'Ouvrir le tiroir sans vente',
  },
  'permission.drawer.noSale.help': {
    en: 'Drawer button outside a payment (traced, no PIN by default).',
    id: 'Tombol laci di luar pembayaran (tercatat, bawaannya tanpa PIN).',
    fr: 'Bouton du tiroir hors paiement (tracé, sans PIN par défaut).',
  },
  'permission.ticket.save': {
    en: 'Open and change tickets',
    id: 'Buka dan ubah pesanan',
    fr: 'Ouvrir et modifier des tickets',
  },
  'permission.ticket.save.help': { en: 'Take an order.', id: 'Mencatat pesanan.', fr: 'Prendre une commande.' },
  'permission.ticket.split': { en: 'Split a ticket', id: 'Pisah pesanan', fr: 'Diviser un ticket' },
  'permission.ticket.merge': { en: 'Merge tickets', id: 'Gabung pesanan', fr: 'Fusionner des tickets' },
  'permission.ticket.delete': { en: 'Delete a ticket', id: 'Hapus pesanan', fr: 'Supprimer un ticket' },
  'permission.kitchen.send': { en: 'Send to the kitchen', id: 'Kirim ke dapur', fr: 'Envoyer en cuisine' },
  'permission.kitchen.send.help': {
    en: 'And follow the slips.',
    id: 'Dan memantau bon dapur.',
    fr: 'Et suivre les bons.',
  },
  'permission.tickets.viewAll': { en: 'See every ticket', id: 'Lihat semua pesanan', fr: 'Voir tous les tickets' },
  'permission.tickets.viewAll.help': {
    en: "Without it: only one's own tickets, unless the shop shares them.",
    id: 'Tanpa izin ini: hanya pesanan sendiri, kecuali toko membagikannya.',
    fr: 'Sans ce droit : ses propres tickets seulement, sauf si la boutique les partage.',
  },
  'permission.table.move': {
    en: 'Move a ticket to another table',
    id: 'Pindahkan pesanan ke meja lain',
    fr: 'Déplacer un ticket vers une autre table',
  },
  'permission.ticket.cancel': {
    en: 'Cancel a ticket with items',
    id: 'Batalkan pesanan yang berisi produk',
    fr: 'Annuler un ticket qui contient des articles',
  },
  'permission.ticket.cancel.help': {
    en: "Always with a manager's PIN and a reason.",
    id: 'Selalu dengan PIN manajer dan alasan.',
    fr: 'Toujours avec le PIN d’un responsable et un motif.',
  },
  'permission.customers.write': {
    en: 'Create and edit customers',
    id: 'Tambah dan ubah pelanggan',
    fr: 'Créer et modifier des clients',
  },
  'permission.customers.write.help': {
    en: 'Identity and notes, never the points.',
    id: 'Identitas dan catatan, bukan poin.',
    fr: 'Identité et notes, jamais les points.',
  },
  'permission.customers.view': {
    en: 'See the customer list',
    id: 'Lihat daftar pelanggan',
    fr: 'Voir la liste des clients',
  },
  'permission.customers.view.help': {
    en: 'Without it, finding a customer at payment still works.',
    id: 'Tanpa izin ini, pelanggan tetap bisa dicari saat pembayaran.',
    fr: 'Sans ce droit, la recherche d’un client au paiement marche toujours.',
  },
  'permission.stock.submit': { en: 'Submit stock', id: 'Ajukan data stok', fr: 'Soumettre du stock' },
  'permission.stock.submit.help': {
    en: 'Counts, receptions, transfers, reviewed by a manager.',
    id: 'Hitung stok, penerimaan, transfer, diperiksa manajer.',
    fr: 'Comptages, réceptions, transferts, vérifiés par un responsable.',
  },
  'permission.stock.write': {
    en: 'Change stock directly',
    id: 'Ubah stok langsung',
    fr: 'Modifier le stock directement',
  },
  'permission.stock.write.help': {
    en: 'Adjustments, transfers, documents.',
    id: 'Penyesuaian, transfer, dokumen.',
    fr: 'Ajustements, transferts, documents.',
  },
  'permission.stock.review': { en: 'Review submissions', id: 'Periksa pengajuan', fr: 'Vérifier les saisies' },
  'permission.stock.review.help': {
    en: 'Approve or reject stock submissions.',
    id: 'Menyetujui atau menolak pengajuan stok.',
    fr: 'Approuver ou refuser les saisies de stock.',
  },
  'permission.task.complete': { en: "Complete one's tasks", id: 'Selesaikan tugas sendiri', fr: 'Terminer ses tâches' },
  'permission.task.manage': { en: 'Create tasks', id: 'Buat tugas', fr: 'Créer des tâches' },
  'permission.catalog.write': { en: 'Edit the catalogue', id: 'Ubah katalog', fr: 'Modifier le catalogue' },
  'permission.catalog.write.help': {
    en: 'Items, categories, taxes, discounts, payment methods…',
    id: 'Produk, kategori, pajak, diskon, metode pembayaran…',
    fr: 'Articles, catégories, taxes, remises, modes de paiement…',
  },
  'permission.reports.view': {
    en: 'See the dashboard and reports',
    id: 'Lihat dashboard dan laporan',
    fr: 'Voir le tableau de bord et les rapports',
  },
  'permission.reports.view.help': {
    en: "The shop's figures.",
    id: 'Angka-angka toko.',
    fr: 'Les chiffres de la boutique.',
  },

  // Roles editor
  'roles.label': { en: 'Role', id: 'Peran', fr: 'Rôle' },
  'roles.new': { en: 'New role', id: 'Peran baru', fr: 'Nouveau rôle' },
  'roles.hint': {
    en: 'Each role starts from a template (owner, manager, cashier, waiter, stock): you remove rights, never beyond the template.',
    id: 'Tiap peran berawal dari templat (pemilik, manajer, kasir, pelayan, stok): Anda mengurangi izin, tidak pernah melebihi templat.',
    fr: 'Chaque rôle part d’un modèle (propriétaire, responsable, caissier, serveur, stock) : vous retirez des droits, jamais au-delà du modèle.',
  },
  'roles.copyHint': {
    en: 'Choose the role to copy: the new one keeps its template and rights, to adjust next.',
    id: 'Pilih peran yang disalin: peran baru memakai templat dan izinnya, lalu sesuaikan.',
    fr: 'Choisissez le rôle à copier : le nouveau garde son modèle et ses droits, à ajuster ensuite.',
  },
  'roles.copyName': { en: '{name} (copy)', id: '{name} (salinan)', fr: '{name} (copie)' },
  'roles.duplicate': { en: 'Duplicate this role', id: 'Duplikat peran ini', fr: 'Dupliquer ce rôle' },
  'roles.namePlaceholder': { en: 'E.g. Evening cashier', id: 'Mis. Kasir malam', fr: 'Ex. Caissier du soir' },
  'roles.nameRequired': { en: 'Give the role a name.', id: 'Beri nama peran ini.', fr: 'Donnez un nom au rôle.' },
  'roles.baseLabel': { en: 'Template', id: 'Templat', fr: 'Modèle' },
  'roles.baseHelp': {
    en: 'Rules and maximum rights of the role.',
    id: 'Aturan dan izin maksimum peran.',
    fr: 'Règles et droits maximum du rôle.',
  },
  'roles.base.owner': { en: 'Owner', id: 'Pemilik', fr: 'Propriétaire' },
  'roles.base.manager': { en: 'Manager', id: 'Manajer', fr: 'Responsable' },
  'roles.base.cashier': { en: 'Cashier', id: 'Kasir', fr: 'Caissier' },
  'roles.base.waiter': { en: 'Waiter', id: 'Pelayan', fr: 'Serveur' },
  'roles.base.stock': { en: 'Stock', id: 'Stok', fr: 'Stock' },
  'roles.activeHelp': {
    en: 'An inactive role can no longer sign in.',
    id: 'Peran nonaktif tidak dapat masuk lagi.',
    fr: 'Un rôle inactif ne peut plus se connecter.',
  },
  'roles.inactive': { en: 'inactive', id: 'nonaktif', fr: 'inactif' },
  'roles.ownerAll': {
    en: 'The owner keeps every right.',
    id: 'Pemilik selalu memegang semua izin.',
    fr: 'Le propriétaire garde tous les droits.',
  },
  'roles.members': {
    en: { one: '{count} member', other: '{count} members' },
    id: '{count} anggota',
    fr: { one: '{count} membre', other: '{count} membres' },
  },
  'roles.permissionCount': { en: '{count}/{total} rights', id: '{count}/{total} izin', fr: '{count}/{total} droits' },
  'roles.saved': { en: 'Role saved', id: 'Peran disimpan', fr: 'Rôle enregistré' },
  'roles.group.sale': { en: 'Sales', id: 'Penjualan', fr: 'Ventes' },
  'roles.group.money': { en: 'Money', id: 'Uang', fr: 'Argent' },
  'roles.group.tickets': { en: 'Tickets', id: 'Pesanan', fr: 'Tickets' },
  'roles.group.customers': { en: 'Customers', id: 'Pelanggan', fr: 'Clients' },
  'roles.group.stock': { en: 'Stock', id: 'Stok', fr: 'Stock' },
  'roles.group.tasks': { en: 'Tasks', id: 'Tugas', fr: 'Tâches' },
  'roles.group.catalog': { en: 'Catalogue settings', id: 'Pengaturan katalog', fr: 'Réglages du catalogue' },
  'roles.group.reports': { en: 'Reports', id: 'Laporan', fr: 'Rapports' },
  'roles.requiresApproval': { en: "With a manager's PIN", id: 'Dengan PIN manajer', fr: "Avec PIN d'un responsable" },
  'roles.requiresApprovalFor': {
    en: "With a manager's PIN: {name}",
    id: 'Dengan PIN manajer: {name}',
    fr: "Avec PIN d'un responsable : {name}",
  },
  'roles.requiresApprovalHelp': {
    en: "Under a permission, « With a manager's PIN » asks a manager present to approve with their PIN.",
    id: 'Di bawah sebuah izin, “Dengan PIN manajer” meminta manajer di tempat menyetujui dengan PIN-nya.',
    fr: "Sous un droit, « Avec PIN d'un responsable » demande à un responsable présent d’approuver avec son PIN.",
  },
  'roles.limits.title': { en: 'Role ceilings', id: 'Batas peran', fr: 'Plafonds du rôle' },
  'roles.limits.help': {
    en: "Added to the shop's ceilings: the strictest one applies. Empty = no ceiling of the role.",
    id: 'Ditambahkan ke batas toko: yang paling ketat berlaku. Kosong = peran tanpa batas.',
    fr: 'S’ajoutent aux plafonds de la boutique : le plus strict s’applique. Vide = aucun plafond du rôle.',
  },
  'roles.limits.none': { en: 'No ceiling', id: 'Tanpa batas', fr: 'Aucun plafond' },
  'roles.limits.discountPercent': {
    en: 'Max discount without PIN (%)',
    id: 'Diskon maks. tanpa PIN (%)',
    fr: 'Remise max. sans PIN (%)',
  },
  'roles.limits.discountPercent.help': {
    en: "Above it a manager's PIN is asked; an approver with this role approves no more.",
    id: 'Di atasnya diminta PIN manajer; penyetuju dengan peran ini tidak dapat menyetujui lebih.',
    fr: 'Au-delà, le PIN d’un responsable est demandé ; un approbateur de ce rôle n’approuve pas plus.',
  },
  'roles.limits.compAmount': {
    en: 'Max comp approved',
    id: 'Komplimen maks. yang disetujui',
    fr: 'Offert max. approuvé',
  },
  'roles.limits.compAmount.help': {
    en: 'A comp always needs a PIN; an approver with this role approves no more than this.',
    id: 'Komplimen selalu butuh PIN; penyetuju dengan peran ini tidak dapat menyetujui lebih dari ini.',
    fr: 'Un offert demande toujours un PIN ; un approbateur de ce rôle n’approuve pas plus que ce montant.',
  },
  'roles.limits.refundAmount': {
    en: 'Max refund without PIN',
    id: 'Refund maks. tanpa PIN',
    fr: 'Remboursement max. sans PIN',
  },
  'roles.limits.refundAmount.help': {
    en: "Above it a manager's PIN is asked; an approver with this role approves no more.",
    id: 'Di atasnya diminta PIN manajer; penyetuju dengan peran ini tidak dapat menyetujui lebih.',
    fr: 'Au-delà, le PIN d’un responsable est demandé ; un approbateur de ce rôle n’approuve pas plus.',
  },
  'roles.limits.invalid': {
    en: 'Invalid ceiling: a positive number (discount: 100 % at most).',
    id: 'Batas tidak valid: isi angka positif (diskon: maks. 100 %).',
    fr: 'Plafond invalide : un nombre positif (remise : 100 % au plus).',
  },

  // What the access rules refuse
  'auth.otherStore': {
    en: 'This till is linked to another store.',
    id: 'Kasir ini terhubung ke toko lain.',
    fr: 'Cette caisse est liée à une autre boutique.',
  },
  'auth.ownerOnly': {
    en: 'Only the owner can do this.',
    id: 'Hanya pemilik yang dapat melakukan ini.',
    fr: 'Seul le propriétaire peut faire cela.',
  },
  'auth.roleDenied': {
    en: 'Your role does not allow this.',
    id: 'Peran Anda tidak mengizinkan ini.',
    fr: 'Votre rôle ne le permet pas.',
  },
  'auth.taskNeedsSubmission': {
    en: 'Submit the matching stock count or receiving to complete this task.',
    id: 'Kirim hitung stok atau penerimaan barang terkait untuk menyelesaikan tugas ini.',
    fr: 'Envoyez le comptage ou la réception correspondante pour terminer cette tâche.',
  },
  'auth.taskOtherMember': {
    en: 'This task is assigned to another staff member.',
    id: 'Tugas ini diberikan kepada karyawan lain.',
    fr: 'Cette tâche est attribuée à un autre membre de l’équipe.',
  },

  // Manager approval
  'approval.title': { en: 'Manager approval', id: 'Persetujuan manajer', fr: 'Approbation du responsable' },
  'approval.help': {
    en: 'A manager on site types their PIN on this till.',
    id: 'Manajer di tempat mengetik PIN-nya di kasir ini.',
    fr: 'Un responsable présent saisit son PIN sur cette caisse.',
  },
  'approval.approve': { en: 'Approve', id: 'Setujui', fr: 'Approuver' },
  'approval.approved': { en: 'Approved by {name}', id: 'Disetujui oleh {name}', fr: 'Approuvé par {name}' },
  'approval.cancelled': { en: 'Approval cancelled.', id: 'Persetujuan dibatalkan.', fr: 'Approbation annulée.' },
  'approval.firstOnline': {
    en: 'The manager must sign in once online on this till.',
    id: 'Manajer harus pernah masuk di kasir ini saat online. Sambungkan, lalu minta manajer masuk sekali.',
    fr: 'Le responsable doit se connecter une fois en ligne sur cette caisse.',
  },
  'approval.noApprover': {
    en: 'No manager can approve on this till.',
    id: 'Tidak ada manajer yang dapat menyetujui di kasir ini.',
    fr: 'Aucun responsable ne peut approuver sur cette caisse.',
  },
  'approval.offline': {
    en: 'Offline: approval checked on this till, sent at the next sync.',
    id: 'Offline: persetujuan diperiksa di kasir ini, dikirim saat sinkronisasi berikutnya.',
    fr: 'Hors ligne : approbation vérifiée sur cette caisse, envoyée à la prochaine synchronisation.',
  },
  'approval.action.discount': {
    en: 'Discount of {percent} % (ceiling {limit} %)',
    id: 'Diskon {percent} % (batas {limit} %)',
    fr: 'Remise de {percent} % (plafond {limit} %)',
  },
  'approval.action.comp': { en: 'Comp of {amount}', id: 'Komplimen {amount}', fr: 'Offert de {amount}' },
  'approval.action.void': {
    en: 'Removing items already sent ({amount})',
    id: 'Menghapus produk yang sudah dikirim ({amount})',
    fr: 'Retrait d’articles déjà envoyés ({amount})',
  },
  'approval.readyOrder': {
    en: 'An order that was ready gets cheaper ({amount} less)',
    id: 'Pesanan yang sudah siap jadi lebih murah (kurang {amount})',
    fr: 'Une commande déjà prête devient moins chère ({amount} de moins)',
  },
  'approval.action.ticket.delete': {
    en: 'Deleting a ticket that still has items',
    id: 'Menghapus pesanan yang masih berisi produk',
    fr: 'Suppression d’un ticket qui contient encore des articles',
  },
  'approval.action.cash.difference': {
    en: 'Cash difference of {amount}',
    id: 'Selisih kas {amount}',
    fr: 'Écart de caisse de {amount}',
  },
  'approval.unknownDifference': {
    en: 'Cash difference that the till did not know yet',
    id: 'Selisih kas yang saat itu belum diketahui',
    fr: 'Écart de caisse que la caisse ne connaissait pas encore',
  },
  'approval.action.refund': { en: 'Refund', id: 'Pengembalian dana', fr: 'Remboursement' },
  'approval.action.permission': {
    en: "Action that needs a manager's PIN",
    id: 'Tindakan yang membutuhkan PIN manajer',
    fr: 'Action qui demande le PIN d’un responsable',
  },
  'approval.action.restricted': {
    en: 'Discount reserved to managers',
    id: 'Diskon khusus manajer',
    fr: 'Remise réservée aux responsables',
  },
  'approval.action.availability': {
    en: 'Selling a paused or sold-out item',
    id: 'Menjual produk yang sudah habis',
    fr: 'Vente d’un article en pause ou épuisé',
  },
  'approval.action.colleague': {
    en: 'Booking what {name} did on this till',
    id: 'Mencatat yang dilakukan {name} di kasir ini',
    fr: 'Comptabilisation de ce que {name} a fait sur cette caisse',
  },
  'approval.action.stock': {
    en: 'Recording in stock: {name}',
    id: 'Mencatat ke stok: {name}',
    fr: 'Enregistrement en stock : {name}',
  },
  'approval.action.customer': {
    en: 'Change the customer of a sale',
    id: 'Mengganti pelanggan sebuah penjualan',
    fr: 'Changement du client d’une vente',
  },
} satisfies TextRows
