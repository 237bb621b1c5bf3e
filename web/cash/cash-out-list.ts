import type { CashMovement, Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'

/** The cash that left a drawer, with the photos of its receipts, by category where there are several. */

type CashOutClient = Pick<Client, 'state' | 'money' | 'mediaSrc'>

interface CashOutDeps {
  reasonLabel(id: string | null | undefined, text: string | undefined): string
}

const groupOf = ({ reasonId, reason }: CashMovement) => reasonId || reason?.trim().toLowerCase() || '-'

export function createCashOutList(client: CashOutClient, { reasonLabel }: CashOutDeps) {
  const categoryOf = ({ reasonId, reason }: CashMovement) => reasonLabel(reasonId, reason) || t('shift.uncategorized')

  function row(movement: CashMovement, keeper: string): Markup {
    const { supplierId, supplierName, note, actor, at, amount, photos = [] } = movement
    const colleague = actor !== keeper && staffName(client.state, actor)
    const supplier = supplierName || findById(client.state.suppliers, supplierId)?.name || supplierId
    const thumbs = photos.map(
      (photo, index) => html`<img src="${client.mediaSrc(photo)}" alt="${t('shift.photoAlt', { n: index + 1 })}">`,
    )
    return listRow({
      title: categoryOf(movement),
      subtitle: [supplier, note, colleague, formatDate(at)].filter(Boolean).join(' · '),
      trailing: html`${thumbs.length > 0 && html`<span class="thumbs">${thumbs}</span>`}<span class="amount">${client.money(amount)}</span>`,
      attrs: { 'data-group': groupOf(movement) },
    })
  }

  function cashOutList(shift: Pick<Shift, 'id' | 'staffId'>): Markup | '' {
    const outs = client.state.cashMovements.filter(({ type, shiftId }) => type === 'out' && shiftId === shift.id)
    if (!outs.length) return ''
    const rows = outs.toReversed()
    const groups = new Map(rows.map((movement) => [groupOf(movement), categoryOf(movement)]))
    const options = [{ id: '', name: t('shift.cashOutsAll') }, ...[...groups].map(([id, name]) => ({ id, name }))]
    const filter =
      groups.size > 1 &&
      field('cash-out-category', t('shift.cashOutsFilter'), '', 'select', {
        options,
        attrs: { 'data-cash-outs': true },
      })
    return html`<section class="cash-outs"><header><h3>${t('shift.cashOuts')}</h3>${filter}</header>${listGroup(rows.map((movement) => row(movement, shift.staffId)))}<p class="muted" hidden>${t('shift.cashOutsEmpty')}</p></section>`
  }

  function choose(chosen: HTMLInputElement): void {
    const list = chosen.closest('.cash-outs')
    const rows = [...(list?.querySelectorAll<HTMLElement>('[data-group]') ?? [])]
    for (const entry of rows) entry.hidden = Boolean(chosen.value) && entry.dataset.group !== chosen.value
    const none = list?.querySelector<HTMLElement>('.muted')
    if (none) none.hidden = rows.some((entry) => !entry.hidden)
  }

  const change: readonly FieldListener[] = [{ in: 'anywhere', on: '[data-cash-outs]', run: choose }]
  return { cashOutList, change }
}
