import { isKeptDeposit } from '../../shared/orders/kept-deposit.ts'
import { t } from '../i18n.ts'

/** What was sold, as this screen calls it: a deposit that the shop kept stands in no catalogue. */
export const soldName = (line: { itemId: string; name: string }): string =>
  isKeptDeposit(line) ? t('receipt.depositKept') : line.name
