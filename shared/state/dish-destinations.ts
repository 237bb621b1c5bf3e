import type { KitchenOrder } from '../tickets/rows.ts'

/** Destinations of dishes that left the ticket of a slip. They are index keys, by which old slips are found. */

type SlipMoves = Pick<KitchenOrder, 'left'>

/** Tickets to which dishes were moved. */
export const wentTo = ({ left }: SlipMoves): readonly string[] => left?.flatMap(({ to }) => to ?? []) ?? []

/** Sales with which dishes were paid. */
export const soldWith = ({ left }: SlipMoves): readonly string[] => left?.flatMap(({ saleId }) => saleId ?? []) ?? []
