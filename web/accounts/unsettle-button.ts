/*
 * Offers the way to take back a recorded payment, as a button for one payment or as a row for an
 * account. Both need the refund permission and a state without `thirdParty`, and come out as
 * `false` when nothing is left to take back. They carry only an action name and an id; the sheet
 * behind the action looks the payments up again.
 */
import { openSettlements, settlementRemaining } from '../../shared/accounts/open-settlements.ts'
import type { Client } from '../client/client.ts'
import { otherShopName } from '../client/other-shop.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, textButton } from '../ui/kit.ts'

/** Buttons that take back a recorded payment of an account: on its receipt, and on the account's sheet. */

type ButtonClient = Pick<Client, 'state' | 'page' | 'envelope' | 'can' | 'canView'>

const canUnsettle = ({ can, state }: ButtonClient) => can('sale.refund') && !state.thirdParty

export const unsettleButton = (client: ButtonClient, { id }: { id: string }): Content =>
  canUnsettle(client) &&
  settlementRemaining(client.state, id) > 0 &&
  textButton(t('unsettle.title'), 'unsettle', { id })

export function unsettleRow(client: ButtonClient, accountId: string): Content {
  const payments = canUnsettle(client) ? openSettlements(client.state, accountId) : []
  // If the payments are all from other shops, the row still shows and names one, but carries no
  // action.
  const ownPayment = payments.find((row) => !otherShopName(client, row))
  const [last] = payments
  if (!last) return false
  const shop = !ownPayment && otherShopName(client, last)
  return listRow({
    title: t('unsettle.title'),
    subtitle: shop ? t('receipt.otherShop', { shop }) : t('unsettle.help'),
    leading: uiIcon('edit'),
    ...(ownPayment && { action: 'unsettle-account', id: accountId }),
  })
}
