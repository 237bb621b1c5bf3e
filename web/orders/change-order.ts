import { type SentLine, type ToldOrder, toldOrder, unchangedLine } from '../../shared/orders/changes-since.ts'
import { orderTotal } from '../../shared/orders/order-lines.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { engagementPaid, openEngagement } from '../../shared/value/orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { readWhen, whenChanges, whenFields } from './order-when.ts'
import { numbered } from './order-words.ts'
import { orderedInFields, readOrderedIn } from './ordered-in.ts'
import { basketLines } from './take-order.ts'

/** Changes an order that was taken: its day and its note, or its goods as they stand in the basket. */

type ChangeClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | OpensSheets>

interface ChangeOrderDeps {
  resetBasket(): void
  catalog(): State
  openSheet(id: string): unknown
}

export function createChangeOrder(client: ChangeClient, deps: ChangeOrderDeps) {
  const { money } = client

  function change(id: string, changedFrom: ToldOrder, lines: SentLine[], done: () => unknown): void {
    const order = openEngagement(client.state, id, 'order')
    const { kind, storeId, customerId, customerName, mode } = order
    const isSpecial = kind === 'special_order'
    const total = orderTotal(deps.catalog(), order, lines, client.now()) ?? order.total

    async function save(form: HTMLFormElement): Promise<void> {
      const when = readWhen(form, order.dueAt)
      if (!when.dueAt && kind !== 'layaway') throw new Error(t('orders.dueRequired'))
      await client.command('engagement.save', {
        id,
        kind,
        storeId,
        customerId,
        mode,
        changedFrom,
        ...when,
        lines: isSpecial ? readOrderedIn(form, lines) : lines,
      })
      done()
      finishSheet(client, t('orders.created', { number: numbered(order).slice(1) }))
      deps.openSheet(id)
    }

    const paid = t('orders.sheetHeld', { paid: money(engagementPaid(client.state, id)), total: money(total) })
    const body = html`<div class="order-change stack loose"><div><small>${customerName}</small><div class="checkout-total amount" data-order-total>${money(total)}</div><p class="muted">${paid}</p></div>
      ${whenFields(client, order)}${isSpecial && orderedInFields(client.state, order, lines)}</div>`
    client.showModal(t('orders.change'), body, save, {
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-change',
      change: whenChanges,
    })
  }

  return {
    changeOrder: (order: Engagement) =>
      change(order.id, toldOrder(order), order.lines.map(unchangedLine), () => undefined),
    /** True where the basket holds the goods of an order that is changed. */
    changeByBasket(): boolean {
      const { id, changedFrom } = client.page.ordering ?? {}
      if (id && changedFrom) change(id, changedFrom, basketLines(client, deps.catalog()), deps.resetBasket)
      return id !== undefined
    },
  }
}
