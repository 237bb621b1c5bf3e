import { allocate, sum, sumsBy } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { tipEligible } from '../../shared/sale/payment-rules.ts'
import { hasPooledTips, tipsEnabled } from '../../shared/sale/payment-tips.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import { defaultTipStaff, TIP_WARN_PERCENT, tipSuggestions } from '../../shared/sale/tips.ts'
import { isPartOfSale, payDue, rowDue, settlingRows, shareChange } from '../checkout/pay-amounts.ts'
import {
  activeRow,
  extraNote,
  isReceived,
  isSeen,
  type OpenSheet,
  type PayExtra,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowAttempt,
  rowMethod,
} from '../checkout/pay-session.ts'
import { payFigures } from '../checkout/rehearsal.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { tag } from '../ui/states.ts'

/** Tips given with a payment. A tip belongs to its payment, whoever pays next. */

/** `typed`: the amount is typed, and not chosen. `kept`: it is the change that the guest leaves. */
const tipOf = extraNote('tip', () => ({ amount: 0, typed: false, kept: false, staff: [] as string[] }))

type TipClient = Pick<Client, 'state' | 'page' | 'money' | 'actor' | 'currentShift'>

export function createTipRow(client: TipClient, sheet: OpenSheet): readonly (PayExtra & Screen)[] {
  const { page, money } = client
  /** Tips are for served goods that are still to be paid, not for gift cards and balances. */
  const takesTips = (session: PaySession) =>
    payDue(session) > 0 &&
    session.priced.sale.total > 0 &&
    // The sale is judged by the settings that the basket started with.
    tipsEnabled(session.priced.state, page.activeStore)
  const isTippable = (session: PaySession, row: PayRow) => tipEligible(rowMethod(session, row))

  /**
   * The tip of a payment. Deposits and payments that a provider confirmed have none; one that was received stays with
   * its payment, whatever is due later.
   */
  function tipGiven(session: PaySession, row: PayRow): number {
    const isFixed = paidAheadFor(session, row) === 'order' || rowAttempt(row) !== null
    return (takesTips(session) || isSeen(row)) && !isFixed ? tipOf(row).amount : 0
  }

  /**
   * The payment that gets the tip: the active one, or the last card once all are paid, since its slip may show a tip.
   */
  function tipTarget(session: PaySession): PayRow | undefined {
    const open = session.rows.filter((row) => !isReceived(row))
    if (!open.length) return session.rows.findLast((row) => isSeen(row) && row.edcReference)
    const active = activeRow(session)
    if (active && (isTippable(session, active) || tipGiven(session, active))) return active
    return open.find((row) => tipGiven(session, row)) ?? open.findLast((row) => isTippable(session, row))
  }

  const chip = (label: Content, on: boolean, action: string, id: string | number = ''): Markup =>
    ghost(label, action, { id, className: on ? 'chip active' : 'chip', attrs: { 'aria-pressed': String(on) } })

  /** Change that the guest may leave as a tip, or has left. */
  function offeredChange(session: PaySession, row: PayRow): number {
    const { amount, kept } = tipOf(row)
    const change = row.share === null ? payFigures(session).change : shareChange(session, row)
    return rowMethod(session, row)?.type === 'cash' && (change > 0 || kept) ? change + amount : 0
  }

  /** The amount due from this guest, which suggestions round up. */
  function guestDue(session: PaySession, row: PayRow): number {
    const { bill, fees, rounding } = payFigures(session)
    if (row.share === null) return bill + fees + rounding
    return rowDue(session, row) - (rowMethod(session, row)?.type === 'cash' ? tipOf(row).amount : 0)
  }

  /** Why the tip can't be taken now. */
  function missing(row: PayRow, session: PaySession): string | null {
    const amount = tipGiven(session, row)
    if (!amount) return null
    if (!isTippable(session, row))
      return t(rowMethod(session, row)?.type === 'account' ? 'tip.offAccount' : 'tip.inMoney')
    const { remaining } = payFigures(session)
    if (rowMethod(session, row)?.type === 'cash' && (remaining > 0 || row.amount < amount)) return t('tip.cashShort')
    if (remaining > 0) return null
    return isPartOfSale(session, row) ? null : t('tip.afterwards')
  }

  function tipWarning(session: PaySession, row: PayRow): Content {
    const { amount } = tipOf(row)
    const due = session.priced.sale.total
    const tips = sum(session.rows, (each) => tipGiven(session, each))
    if (!amount) return false
    const why = missing(row, session)
    if (why && (!isTippable(session, row) || !payFigures(session).remaining)) return statusLine(why, 'error')
    if (tips > due) return statusLine(t('error.TIP_TOO_HIGH'), 'error')
    return amount * 100 > due * TIP_WARN_PERCENT && statusLine(t('tip.high'), 'warn')
  }

  /** The member who gets the tip if nobody is chosen. */
  function defaultRecipient(): string | null {
    const staffId = client.currentShift()?.staffId ?? client.actor()
    return defaultTipStaff(client.state, { ticketId: page.currentTicket }, { staffId })
  }

  /**
   * The members whom guests chose for their tips. If several guests give one, each tip goes to the members chosen for
   * it.
   */
  function recipients(session: PaySession): NonNullable<SalePayload['tipStaff']> {
    const tipped = settlingRows(session)
      .flatMap((row) => [row, ...(row.more ?? [])])
      .filter((row) => tipGiven(session, row) > 0)
    const chosen = [...new Set(tipped.flatMap((row) => tipOf(row).staff))]
    if (!chosen.length || tipped.length === 1) return chosen.map((staffId) => ({ staffId }))
    const member = findById(client.state.staff, defaultRecipient())
    // Inactive members can't get a tip.
    const defaultStaff = member && member.active !== false ? [member.id] : []
    const shares = tipped.flatMap((row) => {
      const { staff } = tipOf(row)
      const to = [staff, defaultStaff, chosen].find((ids) => ids.length) ?? []
      const parts = allocate(
        tipGiven(session, row),
        to.map(() => 1),
      )
      return to.map((id, at) => [id, parts[at] ?? 0] as const)
    })
    return [...sumsBy(shares, (share) => share)].map(([staffId, amount]) => ({ staffId, amount }))
  }

  function memberChips({ staff }: ReturnType<typeof tipOf>): Markup | false {
    const team = activeStaff(client)
    return (
      team.length > 1 &&
      !hasPooledTips(client.state, page.activeStore) &&
      html`<span class="muted">${t('tip.staff')}${!staff.length && ` · ${staffName(client.state, defaultRecipient())}`}</span><div class="chips">${team.map(({ id, name }) => chip(name || id, staff.includes(id), 'pay-tip-staff', id))}</div>`
    )
  }

  function billFields(session: PaySession): Markup {
    const row = takesTips(session) && tipTarget(session)
    if (!row) return html``
    const tip = tipOf(row)
    const store = findById(client.state.stores, page.activeStore)
    const change = offeredChange(session, row)
    // Suggest no tip above the amount paid.
    const collectedAmount = guestDue(session, row)
    const maxTip = Math.min(collectedAmount, session.priced.sale.total)
    // The chosen tip stays visible, even after the bill was divided.
    const chosen = tip.amount > 0 && !tip.typed ? [tip.amount] : []
    const offered = tipSuggestions(collectedAmount, store?.tipSuggestions).filter((amount) => amount <= maxTip)
    const suggestions = [...new Set([...offered, ...chosen])].filter((amount) => amount !== change)
    const isPicked = (amount: number) => tip.amount === amount && !tip.typed
    const fromChangeLabel = html`${t('tip.fromChange')} <span class="amount">${money(change)}</span>`
    return fieldGroup(
      t('tip.label'),
      html`<div class="chips" role="group" aria-label="${t('tip.add')}">${chip(t('tip.none'), !tip.amount && !tip.typed, 'pay-tip', 0)}${suggestions.map(
        (amount) => chip(money(amount), isPicked(amount), 'pay-tip', amount),
      )}${change > 0 && chip(fromChangeLabel, isPicked(change), 'pay-tip-change', change)}${chip(t('tip.custom'), tip.typed, 'pay-tip-custom')}</div>
        ${tip.amount > 0 && memberChips(tip)}<div role="status">${tipWarning(session, row)}</div>`,
    )
  }

  function setTip(change: Partial<ReturnType<typeof tipOf>>): void {
    const session = sheet.session()
    const row = session && tipTarget(session)
    if (!row) return
    sheet.adjust(() => Object.assign(tipOf(row), change))
  }

  const typedTip = (session: PaySession) => {
    const row = takesTips(session) && tipTarget(session)
    return row && tipOf(row).typed && tipOf(row)
  }

  const chips: PayExtra & Screen = {
    name: 'tip',
    /** Tips of the other payments. */
    rowFields(row, session) {
      const amount = tipGiven(session, row)
      return html`${amount > 0 && row !== tipTarget(session) && tag(`${t('tip.label')} ${money(amount)}`)}`
    },
    billFields,
    tip: (row, session) => tipGiven(session, row),
    missing,
    paymentData(row, session) {
      const tip = sum([row, ...(row.more ?? [])], (each) => tipGiven(session, each))
      return tip > 0 ? { tip } : {}
    },
    saleData(session) {
      const tipStaff = recipients(session)
      return tipStaff.length ? { tipStaff } : {}
    },
    actions: {
      'pay-tip': ({ dataset }) => setTip({ amount: Number(dataset.id), typed: false, kept: false }),
      'pay-tip-change': ({ dataset }) => setTip({ amount: Number(dataset.id), typed: false, kept: true }),
      'pay-tip-custom'({ ownerDocument }) {
        setTip({ typed: true })
        ownerDocument.querySelector<HTMLElement>('[data-tip-input]')?.focus()
      },
      'pay-tip-staff'({ dataset: { id = '' } }) {
        const session = sheet.session()
        const row = session && tipTarget(session)
        if (!row) return
        const { staff } = tipOf(row)
        setTip({ staff: staff.includes(id) ? staff.filter((other) => other !== id) : [...staff, id] })
      },
    },
  }
  /** Separate from the chips, which are redrawn on each key. */
  const typed: PayExtra & Screen = {
    name: 'tip-amount',
    billFields(session) {
      const tip = typedTip(session)
      const own = { money: true, min: 0, attrs: { 'data-tip-input': true } }
      return html`${tip && field('tipAmount', t('tip.amount'), tip.amount || '', 'number', own)}`
    },
    input: [
      {
        in: 'anywhere',
        on: '[data-tip-input]',
        run: ({ value }) => setTip({ amount: Math.max(0, Math.floor(Number(value) || 0)), typed: true, kept: false }),
      },
    ],
  }
  return [chips, typed]
}
