import type { Shift } from '../../shared/cash/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { saleFacts } from '../../shared/wire/money-facts.ts'
import type { Client } from '../client/client.ts'
import { pendingAtBank, pendingMoves, pendingRefunds, pendingRefusals } from '../device/refused/refused-money.ts'
import { signedMoney, t } from '../i18n.ts'
import type { OpenMoney } from '../payments/open-money.ts'
import { html, type Markup } from '../ui/html.ts'
import { methodName } from '../ui/method-name.ts'
import { notice } from '../ui/states.ts'

/** What the server refused of a shift, and nobody has settled yet, with all else that no sale counts. */
export function refusedOfShift(
  { envelope, state }: Pick<Client, 'envelope' | 'state'>,
  shiftId: string,
  openMoney: readonly OpenMoney[],
) {
  const rejected = envelope?.demo ? [] : envelope?.rejected
  // Refusals that an older version of the till set aside kept no figures.
  const price = (command: ClientCommand) => {
    const snapshot = envelope?.catalogSnapshots?.[command.catalogVersion ?? '']
    return (envelope && saleFacts(envelope.state, command, snapshot)?.sale) ?? null
  }
  return {
    sales: pendingRefusals(rejected, { shiftId }, price),
    refunds: pendingRefunds(rejected, { shiftId }),
    moves: pendingMoves(rejected, { shiftId }),
    /** How those sales were paid, where not in cash. */
    atBank: pendingAtBank(state, rejected, { shiftId }),
    open: openMoney,
  }
}

/** Money of what the server refused, which lies in the drawer or is missing there although nothing counts it. */
export function createRefusedNotice(
  client: Pick<Client, 'envelope' | 'state' | 'money'>,
  openMoney: (shiftId: string) => readonly OpenMoney[],
) {
  return function refusedNotice({ id }: Pick<Shift, 'id'>): Markup | '' {
    if (!client.envelope || client.envelope.demo) return ''
    const { sales, refunds, moves, open, atBank } = refusedOfShift(client, id, openMoney(id))
    const payments = [...open, ...atBank]
      .map((row) => [client.money(row.amount), methodName(client.state, row), row.table])
      .map((parts) => parts.filter(Boolean).join(' · '))
      .join(', ')
    const params = ({ count, amount, cash }: typeof sales) => ({
      count,
      amount: client.money(Math.abs(amount)),
      cash: client.money(Math.abs(cash)),
    })
    return html`${sales.cash !== 0 && notice(t(sales.cash > 0 ? 'shift.rejectedPending' : 'shift.rejectedRefunds', params(sales)), 'warn')}${
      refunds.count > 0 && notice(t('shift.rejectedRefunds', params(refunds)), 'warn')
    }${
      moves.count > 0 &&
      notice(t('shift.rejectedMoves', { count: moves.count, cash: signedMoney(moves.cash, client.money) }), 'warn')
    }${payments && notice(t('shift.openMoney', { payments }), 'warn')}`
  }
}
