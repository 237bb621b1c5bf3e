import { isKeptDeposit } from '../../shared/orders/kept-deposit.ts'
import { t } from '../i18n.ts'

/** A deposit that the shop kept has no item to name it. */
export const soldName = (line: { itemId: string; name: string }): string =>
  isKeptDeposit(line) ? t('receipt.depositKept') : line.name
