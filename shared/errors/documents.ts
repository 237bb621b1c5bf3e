import type { TextRows } from '../core/texts.ts'

/** Receipts, bills and their sending. */
export const documents = {
  'error.TICKET_NOT_BILLED': {
    en: 'This ticket has no bill to release.',
    id: 'Pesanan ini tidak punya tagihan untuk dibuka lagi.',
    fr: 'Ce ticket n’a pas d’addition à rouvrir.',
  },
} satisfies TextRows
