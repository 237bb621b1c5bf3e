import type { SellingLimits } from '../../shared/sale/limits.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'

/** Returns a function that draws a mark on lines whose dish ran out after they were rung up. */
export const createRanOutMark =
  (client: Pick<Client, 'state' | 'page'>, limitsBeside: () => SellingLimits) =>
  (index: number): Markup | false => {
    const { state, page } = client
    const line = page.basket[index]
    if (!line || !state.availability?.length) return false
    const savedQuantity = page.ticketLines?.find(({ id }) => id === line.id)?.quantity ?? 0
    return (
      line.quantity > savedQuantity &&
      limitsBeside().ranOut(line) &&
      html`<b class="line-mark">${t('avail.ribbonOut')}</b>`
    )
  }
