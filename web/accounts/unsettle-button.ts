import { openSettlements, settlementRemaining } from '../../shared/accounts/open-settlements.ts'
import type { Client } from '../client/client.ts'
import { otherShop } from '../client/other-shop.ts'
import { isOwnServer } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, textButton } from '../ui/kit.ts'

/** The way to take money back that was recorded on an account: on its receipt, and on the account. */

type ButtonClient = Pick<Client, 'state' | 'page' | 'envelope' | 'can' | 'canView'>

const mayUnsettle = ({ can, envelope }: ButtonClient) => can('sale.refund') && isOwnServer(envelope)

export const unsettleButton = (client: ButtonClient, { id }: { id: string }): Content =>
  mayUnsettle(client) &&
  settlementRemaining(client.state, id) > 0 &&
  textButton(t('unsettle.title'), 'unsettle', { id })

export function unsettleRow(client: ButtonClient, accountId: string): Content {
  const payments = mayUnsettle(client) ? openSettlements(client.state, accountId) : []
  const here = payments.find((row) => !otherShop(client, row))
  const [last] = payments
  if (!last) return false
  const shop = !here && otherShop(client, last)
  return listRow({
    title: t('unsettle.title'),
    subtitle: shop ? t('receipt.otherShop', { shop }) : t('unsettle.help'),
    leading: uiIcon('edit'),
    ...(here && { action: 'unsettle-account', id: accountId }),
  })
}
