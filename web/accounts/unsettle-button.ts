import { leftOfSettlement, openSettlements } from '../../shared/accounts/taken-back.ts'
import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, textButton } from '../ui/kit.ts'

/** The way to take money back that was recorded on an account: on its receipt, and on the account. */

type ButtonClient = Pick<Client, 'state' | 'can'>

export const unsettleButton = ({ state, can }: ButtonClient, { id }: { id: string }): Content =>
  can('sale.refund') && leftOfSettlement(state, id) > 0 && textButton(t('unsettle.title'), 'unsettle', { id })

export const unsettleRow = ({ state, can }: ButtonClient, accountId: string): Content =>
  can('sale.refund') &&
  openSettlements(state, accountId).length > 0 &&
  listRow({
    title: t('unsettle.title'),
    subtitle: t('unsettle.help'),
    leading: uiIcon('edit'),
    action: 'unsettle-account',
    id: accountId,
  })
