import type { KitchenOrder } from '../tickets/rows.ts'

/** Where the dishes of a slip went on, by which slips are found among those of years. */

type Left = Pick<KitchenOrder, 'left'>

/** The tickets that took some over. */
export const wentTo = ({ left }: Left): readonly string[] => left?.flatMap(({ to }) => to ?? []) ?? []

/** The sales that some were paid with. */
export const soldWith = ({ left }: Left): readonly string[] => left?.flatMap(({ saleId }) => saleId ?? []) ?? []
