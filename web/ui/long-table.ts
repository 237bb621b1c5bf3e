import { classes, type Markup } from './html.ts'
import { type LiveMarkup, live, longList } from './live.ts'

/** A long table whose page draws its head and its rows itself. `none` takes its place where it has no row. */
export const longTable = <Row>(
  head: Markup,
  rows: readonly Row[],
  draw: (row: Row) => Markup,
  { look, none }: { look?: string; none?: () => Markup } = {},
): LiveMarkup =>
  live(
    'div',
    { class: classes('table-wrap as-cards', look) },
    rows.length ? live('table', {}, head, longList('tbody', {}, rows, draw)) : none?.(),
  )
