import { sumCash } from '../../shared/cash/expected.ts'
import type { CashMovement } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import { MAX_REASON_TEXT } from '../../shared/state/reasons.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { ActionTable, Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift } from '../client/money-shift.ts'
import { syncInBackground } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { colleagueDrawer } from '../ui/colleague-drawer.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost, textButton } from '../ui/kit.ts'

/** Petty cash: money put into the drawer of the current shift, or taken out of it. */

export type CashMovesClient = Pick<
  Client,
  'state' | 'command' | 'money' | 'actor' | 'currentShift' | 'networkDown' | 'envelope' | 'sync' | OpensSheets
>

type Values = Record<string, string | boolean>

export interface CashMovesDeps {
  /** The shop's reasons of one kind, with a free text last. */
  reasonChoices(type: 'cash_out', name: string): Content
  /** Throws a message for the user if nothing was chosen. */
  readReason(values: Values, name: string): { reasonId?: string | null; reason: string }
  /** Puts a photo into the field of that name, and shows it in its preview. */
  pickPhoto(name: string): unknown
  openShift(): unknown
}

type CashOut = Pick<CashMovement, 'shiftId' | 'type' | 'amount'> & Partial<CashMovement>

const PHOTO_FIELD = 'cashPhoto'
const REASON_FIELD = 'reasonId'

export function createCashMoves(client: CashMovesClient, deps: CashMovesDeps) {
  const photoThreshold = (storeId: string) => Number(findById(client.state.stores, storeId)?.cashOutPhotoThreshold) || 0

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
      <input type="hidden" name="${PHOTO_FIELD}" value="">
      <img data-photo-preview="${PHOTO_FIELD}" alt="${t('shift.photoAlt', { n: 1 })}" hidden>
      <div class="wrap">${ghost(t('shift.cashPhotoTake'), 'cash-photo', { icon: 'camera' })}${textButton(t('shift.cashPhotoRemove'), 'cash-photo-clear')}</div>
    </div>`
  }

  /** Throws if the amount is above the limit, and there is no photo. */
  function readPhotos(values: Values, amount: number, limit: number) {
    const photo = String(values[PHOTO_FIELD] ?? '')
    if (limit > 0 && amount > limit && !photo) {
      throw new Error(t('shift.cashPhotoMissing', { amount: client.money(limit) }))
    }
    return photo ? { photos: [photo] } : {}
  }

  /** Fields that only cash outs have. */
  function readCashOut(values: Values, amount: number, limit: number) {
    const reason = deps.readReason(values, REASON_FIELD)
    const photos = readPhotos(values, amount, limit)
    const supplierName = String(values.supplierName ?? '').trim()
    return {
      ...reason,
      ...(values.supplierId && { supplierId: String(values.supplierId) }),
      ...(supplierName && { supplierName }),
      ...photos,
    }
  }

  /** Returns the current shift. Without one, shows a message that offers to open it, and returns nothing. */
  function requireShift() {
    const shift = client.currentShift()
    const action = { label: t('shift.openTitle'), run: deps.openShift }
    if (!shift) client.toast(t('shift.cashNeedsShift'), { error: true, action })
    return shift
  }

  /**
   * The movement to record. A refused sale may have moved cash in this shift that its expected cash doesn't include:
   * our own server adds it from `came`, and for any other the amount is adjusted by it.
   */
  function bookedCashOut(movement: CashOut): CashOut {
    if (!client.state.thirdParty) return movement
    const { came: receivedPayments = [], cameIn: receivingShiftId, ...otherFields } = movement
    return {
      ...otherFields,
      amount: movement.amount - (receivingShiftId === movement.shiftId ? sumCash(client.state, receivedPayments) : 0),
    }
  }

  /** Tells the approving manager who confirmed the money, and how much of it had left the drawer before. */
  function approvalNote(confirmationText = '', receivedPayments: CashPayout['came'] = []): string {
    const earlierCash = -sumCash(client.state, receivedPayments)
    return [confirmationText, earlierCash > 0 && t('payBack.before', { amount: client.money(earlierCash) })]
      .filter(Boolean)
      .join(' ')
  }

  /** Throws if a colleague has returned the money meanwhile, or if that can't be checked. */
  async function assertOwed({
    isOwed,
    isOnlyKnownHere,
  }: Pick<CashPayout, 'isOwed' | 'isOnlyKnownHere'>): Promise<void> {
    if (!isOwed) return
    if (!isOnlyKnownHere?.()) {
      const previousSync = client.envelope?.lastSync
      await syncInBackground(client)
      if (!client.envelope?.demo && client.envelope?.lastSync === previousSync) throw new Error(t('app.needsServer'))
    }
    if (!(await isOwed())) throw new Error(t('payBack.notOwed'))
  }

  /** Opens a sheet to give money back in cash, out of the drawer of the current shift. */
  function payOut({
    amount,
    reason,
    moneyId,
    came: receivedPayments,
    cameIn: receivingShiftId,
    word: confirmationText,
    beforePayout,
    recordPayout,
    afterPayout,
    ...owedChecks
  }: CashPayout): void {
    if (lacksShift(client)) return void requireShift()
    const shift = client.currentShift()
    const limit = shift ? photoThreshold(shift.storeId) : 0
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
      const photos = readPhotos(values, paid, limit)
      // A reason that names a table and a payment method may exceed the limit.
      const reasonText = reason.slice(0, MAX_REASON_TEXT)
      const receivedMoney = moneyId && {
        moneyId,
        ...(receivedPayments?.length && {
          came: [...receivedPayments],
          ...(receivingShiftId && { cameIn: receivingShiftId }),
        }),
      }
      const movement = shift && {
        shiftId: shift.id,
        type: 'out' as const,
        amount: paid,
        reason: reasonText,
        ...photos,
        ...receivedMoney,
      }
      await assertOwed(owedChecks)
      // A manager approves the whole amount, even if only a part of it is booked.
      const approval =
        movement &&
        (
          await client.command('cash.move', movement, {
            rehearse: true,
            word: approvalNote(confirmationText, receivedPayments),
          })
        ).approval
      // Others may have returned it meanwhile.
      if (approval) await assertOwed(owedChecks)
      // Nothing is paid out if the sheet was closed meanwhile.
      if (form.isConnected === false) return
      await beforePayout?.(paid)
      const bookedMovement = movement && bookedCashOut(movement)
      if (bookedMovement && bookedMovement.amount > 0)
        await client.command('cash.move', bookedMovement, approval ? { approval } : {})
      else await recordPayout?.(reasonText)
      finishSheet(client, t('shift.cashDone'))
      afterPayout()
    }
    client.showModal(reason, html`${amountField}${limit > 0 && photoField(limit)}`, submit, {
      cta: true,
      submit: t('shift.cashOut'),
      name: 'cash-pay-out',
    })
  }

  /** Opens the sheet to put money into the drawer of the current shift, or to take it out. */
  function cashMove(): void {
    const shift = requireShift()
    if (!shift) return
    const limit = photoThreshold(shift.storeId)
    const types = [
      { id: 'in', name: t('shift.cashIn') },
      { id: 'out', name: t('shift.cashOut') },
    ]
    const body = html`${field('type', t('common.type'), 'out', 'select', { options: types })}
      ${field('amount', t('common.amount'), '', 'number', { min: 1, step: 1, required: true, inputmode: 'numeric' })}${colleagueDrawer(client)}
      <div class="form-grid" data-cash-out>
        <div class="stack tight"><p class="cash-photo-label">${t('shift.cashCategory')}</p>${deps.reasonChoices('cash_out', REASON_FIELD)}</div>
        ${supplierFields()}${photoField(limit)}
      </div>
      ${field('note', t('common.note'), '', 'textarea', { full: true })}`

    const submit: SubmitHandler = async (form) => {
      const values = formValues(form)
      const type = values.type === 'out' ? 'out' : 'in'
      const amount = Number(values.amount)
      const note = String(values.note ?? '').trim()
      const cashOut = type === 'out' && readCashOut(values, amount, limit)
      if (!cashOut && !note) throw new FieldError('note', t('shift.cashNoteRequired'))
      await client.command('cash.move', { shiftId: shift.id, type, amount, note, ...cashOut })
      finishSheet(client, t('shift.cashDone'))
    }
    client.showModal(t('shift.cashTitle'), body, submit, {
      name: 'cash-move',
      autofocus: '[name="amount"]',
      change: [{ on: '[name="type"]', run: syncCashMoveForm }],
    })
  }

  /** Shows the fields that only cash outs have if the type is a cash out. */
  function syncCashMoveForm({ form, value }: HTMLInputElement): void {
    const cashOutFields = form?.querySelector<HTMLElement>('[data-cash-out]')
    if (cashOutFields) cashOutFields.hidden = value !== 'out'
  }

  function clearPhoto(button: HTMLElement): void {
    const form = button.closest('form')
    const input = form?.querySelector<HTMLInputElement>(`[name="${PHOTO_FIELD}"]`)
    const preview = form?.querySelector<HTMLElement>(`[data-photo-preview="${PHOTO_FIELD}"]`)
    if (input) input.value = ''
    if (preview) preview.hidden = true
  }

  const actions: ActionTable = {
    'cash-move': cashMove,
    'cash-photo': () => deps.pickPhoto(PHOTO_FIELD),
    'cash-photo-clear': clearPhoto,
  }
  return { cashMove, payOut, actions }
}
