/*
 * Renders the cash outs of one shift as markup, and filters them later in the page itself.
 * `cashOutList` writes a category key into each row and offers the same keys in the select, so
 * `filterByCategory` only has to compare the two and never renders again. The select works only if
 * `change` is registered as well as the markup shown.
 */
import type { CashMovement, Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { reasonLabel } from '../ui/reason-name.ts'
import { staffName } from '../ui/staff-name.ts'

/** Cash outs of a shift with photos of their receipts, and a filter if there are several categories. */

type CashOutClient = Pick<Client, 'state' | 'money' | 'mediaSrc'>

/**
 * Free texts that differ only in case or outer spaces share a category: "Taxi " and "taxi" both
 * give "taxi". A movement with neither an id nor a text gets "-".
 */
const categoryKey = ({ reasonId, reason }: CashMovement) => reasonId || reason?.trim().toLowerCase() || '-'

export function createCashOutList(client: CashOutClient) {
  const categoryName = ({ reasonId, reason }: CashMovement) =>
    reasonLabel(client.state, reasonId, reason) || t('shift.uncategorized')

  function cashOutRow(movement: CashMovement, keeper: string): Markup {
    const { supplierId, supplierName, note, actor, at, amount, photos = [] } = movement
    // False if the shift's own keeper took the money, so the subtitle names only someone else.
    const colleague = actor !== keeper && staffName(client.state, actor)
    // A supplier name stored on the movement wins over the one found by id.
    const supplier = supplierName || findById(client.state.suppliers, supplierId)?.name
    const thumbs = photos.map(
      (photo, index) => html`<img src="${client.mediaSrc(photo)}" alt="${t('shift.photoAlt', { n: index + 1 })}">`,
    )
    return listRow({
      title: categoryName(movement),
      subtitle: [supplier, note, colleague, formatDate(at)].filter(Boolean).join(' · '),
      trailing: html`${thumbs.length > 0 && html`<span class="thumbs">${thumbs}</span>`}<span class="amount">${client.money(amount)}</span>`,
      attrs: { 'data-group': categoryKey(movement) },
    })
  }

  function cashOutList(shift: Pick<Shift, 'id' | 'staffId'>): Markup | '' {
    const cashOuts = client.state.cashMovements.filter(({ type, shiftId }) => type === 'out' && shiftId === shift.id)
    if (!cashOuts.length) return ''
    const rows = cashOuts.toReversed()
    // Where several rows share a key, the map keeps the position of the first and the name of the
    // last.
    const categories = new Map(rows.map((movement) => [categoryKey(movement), categoryName(movement)]))
    const options = [{ id: '', name: t('shift.cashOutsAll') }, ...[...categories].map(([id, name]) => ({ id, name }))]
    const filter =
      categories.size > 1 &&
      field('cash-out-category', t('shift.cashOutsFilter'), '', 'select', {
        options,
        attrs: { 'data-cash-outs': true },
      })
    return html`<section class="cash-outs"><header><h3>${t('shift.cashOuts')}</h3>${filter}</header>${listGroup(rows.map((movement) => cashOutRow(movement, shift.staffId)))}<p class="muted" hidden>${t('shift.cashOutsEmpty')}</p></section>`
  }

  function filterByCategory(select: HTMLInputElement): void {
    const list = select.closest('.cash-outs')
    const rows = [...(list?.querySelectorAll<HTMLElement>('[data-group]') ?? [])]
    // The option for all has an empty value, which hides nothing. With "taxi" chosen, a row whose
    // key is "-" disappears.
    for (const row of rows) row.hidden = Boolean(select.value) && row.dataset.group !== select.value
    const emptyText = list?.querySelector<HTMLElement>('.muted')
    if (emptyText) emptyText.hidden = rows.some((row) => !row.hidden)
  }

  const change: readonly FieldListener[] = [{ in: 'anywhere', on: '[data-cash-outs]', run: filterByCategory }]
  return { cashOutList, change }
}
