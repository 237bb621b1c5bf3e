import { sumCash } from '../../shared/cash/expected.ts'
import type { CashMovement } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import { MAX_REASON_TEXT } from '../../shared/state/reasons.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { ActionTable, Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift } from '../client/money-shift.ts'
import { syncInBackground } from '../client/sync-briefly.ts'
import { isOwnServer } from '../device/envelope.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost, textButton } from '../ui/kit.ts'

/** Petty cash: money put into the drawer of the current shift, or taken out of it. */

export type CashMovesClient = Pick<
  Client,
  'state' | 'command' | 'money' | 'currentShift' | 'networkDown' | 'envelope' | 'sync' | OpensSheets
>

type Values = Record<string, string | boolean>

export interface CashMovesDeps {
  /** The shop's reasons of one kind, with a free text last. */
  reasonChoices(type: 'cash_out', name: string): Content
  /** Throws in words when nothing was chosen. */
  readReason(values: Values, name: string): { reasonId?: string | null; reason: string }
  /** Puts a photo into the field of that name, and shows it in its preview. */
  pickPhoto(name: string): unknown
  openShift(): unknown
}

type CashOut = Pick<CashMovement, 'shiftId' | 'type' | 'amount'> & Partial<CashMovement>

const PHOTO = 'cashPhoto'
const REASON = 'reasonId'

export function createCashMoves(client: CashMovesClient, deps: CashMovesDeps) {
  const threshold = (storeId: string) => Number(findById(client.state.stores, storeId)?.cashOutPhotoThreshold) || 0

  function supplierFields(): Content {
    const { suppliers } = client.state
    const options = [{ id: '', name: t('shift.supplierNone') }, ...suppliers]
    return [
      suppliers.length > 0 && field('supplierId', t('shift.supplierPick'), '', 'select', { options }),
      field('supplierName', t('shift.supplierName'), '', 'text', {
        full: !suppliers.length,
        attrs: { maxlength: 120 },
      }),
    ]
  }

  function photoField(limit: number): Markup {
    const required = limit > 0 && html` <small>${t('shift.cashPhotoRequired', { amount: client.money(limit) })}</small>`
    return html`<div class="cash-photo photo-field">
      <p class="cash-photo-label">${t('shift.cashPhoto')}${required}</p>
      <input type="hidden" name="${PHOTO}" value="">
      <img data-photo-preview="${PHOTO}" alt="${t('shift.photoAlt', { n: 1 })}" hidden>
      <div class="wrap">${ghost(t('shift.cashPhotoTake'), 'cash-photo', { icon: 'camera' })}${textButton(t('shift.cashPhotoRemove'), 'cash-photo-clear')}</div>
    </div>`
  }

  function photosOf(values: Values, amount: number, limit: number) {
    const photo = String(values[PHOTO] ?? '')
    if (limit > 0 && amount > limit && !photo) {
      throw new Error(t('shift.cashPhotoMissing', { amount: client.money(limit) }))
    }
    return photo ? { photos: [photo] } : {}
  }

  /** What only money going out carries. */
  function cashOut(values: Values, amount: number, limit: number) {
    const reason = deps.readReason(values, REASON)
    const photos = photosOf(values, amount, limit)
    const supplierName = String(values.supplierName ?? '').trim()
    return {
      ...reason,
      ...(values.supplierId && { supplierId: String(values.supplierId) }),
      ...(supplierName && { supplierName }),
      ...photos,
    }
  }

  /** The shift whose drawer is open. Without one, shows how to open a shift. */
  function drawerShift() {
    const shift = client.currentShift()
    const action = { label: t('shift.openTitle'), run: deps.openShift }
    if (!shift) client.toast(t('shift.cashNeedsShift'), { error: true, action })
    return shift
  }

  /**
   * The cash that a refused sale took or handed out in this shift, and that no count expects: our own server knows it from `came`. Any
   * other hears of the difference that its drawer makes.
   */
  function asBooked(out: CashOut): CashOut {
    if (isOwnServer(client.envelope)) return out
    const { came = [], cameIn, ...plain } = out
    return { ...plain, amount: out.amount - (cameIn === out.shiftId ? sumCash(client.state, came) : 0) }
  }

  /** Whoever agrees reads by whose word the money came, and why it is more than now leaves the drawer. */
  function wordOn(word = '', came: CashPayout['came'] = []): string {
    const before = -sumCash(client.state, came)
    return [word, before > 0 && t('payBack.before', { amount: client.money(before) })].filter(Boolean).join(' ')
  }

  /** Nobody hands out what a colleague gave back a moment ago. */
  async function assertOwed({
    isOwed,
    isOnlyKnownHere,
  }: Pick<CashPayout, 'isOwed' | 'isOnlyKnownHere'>): Promise<void> {
    if (!isOwed) return
    if (!isOnlyKnownHere?.()) {
      const before = client.envelope?.lastSync
      await syncInBackground(client)
      if (!client.envelope?.demo && client.envelope?.lastSync === before) throw new Error(t('app.needsServer'))
    }
    if (!(await isOwed())) throw new Error(t('payBack.notOwed'))
  }

  function payOut({
    amount,
    reason,
    moneyId,
    came,
    cameIn,
    word,
    beforePayout,
    recordPayout,
    afterPayout,
    ...money
  }: CashPayout): void {
    if (lacksShift(client)) return void drawerShift()
    const shift = client.currentShift()
    const limit = shift ? threshold(shift.storeId) : 0
    const amountField = field('amount', t('common.amount'), amount, 'number', {
      money: true,
      min: 1,
      max: amount,
      required: true,
      full: true,
      ...(moneyId && { attrs: { readonly: true } }),
    })
    const submit: SubmitHandler = async (form) => {
      const values = formValues(form)
      const paid = moneyId ? amount : Number(values.amount)
      const photos = photosOf(values, paid, limit)
      // A reason with the names of a table and a way to pay may be longer than the books take.
      const why = reason.slice(0, MAX_REASON_TEXT)
      const back = moneyId && { moneyId, ...(came?.length && { came: [...came], ...(cameIn && { cameIn }) }) }
      const out = shift && { shiftId: shift.id, type: 'out' as const, amount: paid, reason: why, ...photos, ...back }
      await assertOwed(money)
      // A manager agrees to the whole amount, also where the books hear of a part.
      const approval =
        out && (await client.command('cash.move', out, { rehearse: true, word: wordOn(word, came) })).approval
      // Meanwhile, others may have given it back.
      if (approval) await assertOwed(money)
      // Whoever left the sheet meanwhile hands out nothing.
      if (form.isConnected === false) return
      await beforePayout?.(paid)
      const booked = out && asBooked(out)
      if (booked && booked.amount > 0) await client.command('cash.move', booked, approval ? { approval } : {})
      else await recordPayout?.(why)
      finishSheet(client, t('shift.cashDone'))
      afterPayout()
    }
    client.showModal(reason, html`${amountField}${limit > 0 && photoField(limit)}`, submit, {
      cta: true,
      submit: t('shift.cashOut'),
      name: 'cash-pay-out',
    })
  }

  function cashMove(): void {
    const shift = drawerShift()
    if (!shift) return
    const limit = threshold(shift.storeId)
    const types = [
      { id: 'in', name: t('shift.cashIn') },
      { id: 'out', name: t('shift.cashOut') },
    ]
    const body = html`${field('type', t('common.type'), 'out', 'select', { options: types })}
      ${field('amount', t('common.amount'), '', 'number', { min: 1, step: 1, required: true, inputmode: 'numeric' })}
      <div class="form-grid" data-cash-out>
        <div class="cash-category stack tight"><p class="cash-photo-label">${t('shift.cashCategory')}</p>${deps.reasonChoices('cash_out', REASON)}</div>
        ${supplierFields()}${photoField(limit)}
      </div>
      ${field('note', t('common.note'), '', 'textarea', { full: true })}`

    const submit: SubmitHandler = async (form) => {
      const values = formValues(form)
      const type = values.type === 'out' ? 'out' : 'in'
      const amount = Number(values.amount)
      const note = String(values.note ?? '').trim()
      const out = type === 'out' && cashOut(values, amount, limit)
      if (!out && !note) throw new FieldError('note', t('shift.cashNoteRequired'))
      await client.command('cash.move', { shiftId: shift.id, type, amount, note, ...out })
      finishSheet(client, t('shift.cashDone'))
    }
    client.showModal(t('shift.cashTitle'), body, submit, {
      name: 'cash-move',
      autofocus: '[name="amount"]',
      change: [{ on: '[name="type"]', run: syncCashMoveForm }],
    })
  }

  function syncCashMoveForm({ form, value }: HTMLInputElement): void {
    const place = form?.querySelector<HTMLElement>('[data-cash-out]')
    if (place) place.hidden = value !== 'out'
  }

  function clearPhoto(button: HTMLElement): void {
    const form = button.closest('form')
    const input = form?.querySelector<HTMLInputElement>(`[name="${PHOTO}"]`)
    const preview = form?.querySelector<HTMLElement>(`[data-photo-preview="${PHOTO}"]`)
    if (input) input.value = ''
    if (preview) preview.hidden = true
  }

  const actions: ActionTable = {
    'cash-move': cashMove,
    'cash-photo': () => deps.pickPhoto(PHOTO),
    'cash-photo-clear': clearPhoto,
  }
  return { cashMove, payOut, actions }
}
