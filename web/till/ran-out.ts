import type { SellingLimits } from '../../shared/sale/limits.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'

/** A dish that ran out while it was being rung up says so on its line, before anybody orders it. */
export const ranOutSince =
  (client: Pick<Client, 'state' | 'page'>, limitsBeside: () => SellingLimits) =>
  (index: number): Markup | false => {
    const { state, page } = client
    const line = page.basket[index]
    if (!line || !state.availability?.length) return false
    const before = page.ticketLines?.find(({ id }) => id === line.id)?.quantity ?? 0
    return (
      line.quantity > before && limitsBeside().ranOut(line) && html`<b class="line-mark">${t('avail.ribbonOut')}</b>`
    )
  }
