import { classes, type Markup } from './html.ts'
import { type LiveMarkup, live, longList } from './live.ts'

/** For pages that draw the header and rows themselves. `none` replaces an empty table. */
export const longTable = <Row>(
  head: Markup,
  rows: readonly Row[],
  draw: (row: Row) => Markup,
  { look: className, none }: { look?: string; none?: () => Markup } = {},
): LiveMarkup =>
  live(
    'div',
    { class: classes('table-wrap as-cards', className) },
    rows.length ? live('table', {}, head, longList('tbody', {}, rows, draw)) : none?.(),
  )
