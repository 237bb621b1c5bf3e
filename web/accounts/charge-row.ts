import type { Client } from '../app/client.ts'
import { type PayExtra, rowMethod } from '../checkout/pay-session.ts'

/** Somebody has to owe what is charged to an account. */
export const createChargeRow = ({ page, t }: Pick<Client, 'page' | 't'>): PayExtra => ({
  name: 'account',
  missing(row, session) {
    const charged = row.amount > 0 && rowMethod(session, row)?.type === 'account'
    return charged && !page.customerId ? t('account.needsCustomer') : null
  },
})
