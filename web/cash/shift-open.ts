import type { Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { roleCan, runsShop, staffRole } from '../../shared/schemas/role-rights.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift } from '../client/money-shift.ts'
import { RESIGN_CODES } from '../device/refused/sign-again.ts'
import { formatDate, t } from '../i18n.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { field } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { focusWorkField } from '../ui/page-focus.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { isShiftClosed, shiftOpenedAt } from './shift-facts.ts'

/** Opens a shift: in place of the catalogue while there is none, or in a sheet. */

export type ShiftOpenClient = Pick<
  Client,
  | 'state'
  | 'envelope'
  | 'networkDown'
  | 'page'
  | 'command'
  | 'actor'
  | 'role'
  | 'can'
  | 'currentShift'
  | 'uid'
  | 'money'
  | OpensSheets
>

/**
 * Buttons whose sheets move cash. A missing shift is opened before the sheet, so that nobody fills it in for nothing.
 */
export const DRAWER_ACTIONS = [
  ...['refund-sale', 'settle-account', 'tf-settle', 'tf-settle-out', 'trade-collect', 'trade-collect-customer'],
  ...['deposit-take', 'order-deposit', 'prepaid-issue'],
]

export interface ShiftOpenDeps {
  /** Opens the form of a first member of the team. */
  newMember(onSaved: () => unknown): unknown
}

export function createShiftOpen(client: ShiftOpenClient, deps: ShiftOpenDeps) {
  const cashField = (name: string): Markup =>
    html`${field(name, t('shift.startingCash'), 0, 'number', {
      min: 0,
      step: 0.01,
      required: true,
      full: true,
      className: 'tf-large',
    })}`

  const hasPersonalShifts = () => client.state.settings.personalShifts === true

  /**
   * Finds a colleague's open shift on this till, if it keeps the current cashier from opening their own. Personal
   * shifts don't.
   */
  function findBlockingShift(): Shift | undefined {
    if (client.currentShift() || client.role() !== 'cashier' || hasPersonalShifts()) return undefined
    const device = client.envelope?.deviceId
    return client.state.shifts.find(
      (shift) =>
        shift.storeId === client.page.activeStore &&
        !isShiftClosed(shift) &&
        Boolean(shift.deviceId) &&
        shift.deviceId === device,
    )
  }

  const needsShift = (): boolean => client.can('sale.complete') && lacksShift(client)

  /**
   * Finds a shift that was opened offline by a member whose rights or PIN had changed. It must be signed again first:
   * another shift in its place would shut it out, with all its sales. Offline no PIN can be renewed, and the shop has
   * to sell.
   */
  const findRefusedOpening = () => {
    if (client.networkDown()) return undefined
    const member = findById(client.state.staff, client.actor())
    return client.envelope?.rejected?.findLast(
      ({ code, command }) =>
        command.type === 'shift.open' && command.actor === member?.id && RESIGN_CODES.includes(code),
    )
  }
  const signAgainHint = () => t('syncStatus.resignHelp', { name: staffName(client.state, client.actor()) })

  /** Owners and managers open shifts for anyone, unless shifts are personal; others only for themselves. */
  const canOpenForAnyone = () => !hasPersonalShifts() && runsShop(client.role())
  /** The owner's key is no staff member, so there is no shift of its own to open. */
  const hasNobodyToOpenFor = () => !canOpenForAnyone() && !findById(activeStaff(client), client.actor())

  function operatorField(name: string, staff: readonly Staff[]): Markup {
    const actor = client.actor()
    if (!canOpenForAnyone()) {
      return html`<input type="hidden" name="${name}" value="${actor}">`
    }
    const defaultOperator = findById(staff, actor) ?? staff[0]
    return field(name, t('common.operator'), defaultOperator?.id, 'select', { options: staff, full: true })
  }

  function findShiftElsewhere(staffId: unknown): Shift | undefined {
    const device = client.envelope?.deviceId
    return client.state.shifts.find(
      (shift) =>
        shift.status === 'open' &&
        !shift.closedAt &&
        shift.staffId === staffId &&
        Boolean(shift.deviceId) &&
        shift.deviceId !== device,
    )
  }

  function elsewhereWarning(staffId: unknown): Markup | '' {
    const shift = findShiftElsewhere(staffId)
    if (!shift) return ''
    const store = nameOfStore(client.state, shift.storeId)
    const params = { name: staffName(client.state, shift.staffId), store, time: formatDate(shiftOpenedAt(shift)) }
    return notice(t('shift.openElsewhere', params), 'warn')
  }

  /** Warns if the chosen operator has a shift on another till. */
  function syncShiftElsewhere({ form, value }: HTMLInputElement): void {
    const container = form?.querySelector<HTMLElement>('[data-shift-elsewhere]')
    if (!container) return
    const warning = elsewhereWarning(value)
    fill(container, html`${warning}`)
    container.hidden = warning === ''
  }

  /** Sends the command. `openShift` shows the sheet for it. */
  async function startShift({ staffId, startingCash }: Partial<FormValues>): Promise<void> {
    if (findRefusedOpening()) throw new Error(signAgainHint())
    await client.command('shift.open', {
      id: client.uid(),
      storeId: client.page.activeStore,
      staffId: String(staffId ?? ''),
      startingCash: Number(startingCash || 0),
    })
  }

  const gatePanel = (title: string, hint: Content, content: Content): Markup =>
    html`<section class="shift-gate panel">${uiIcon('shifts', 'gate-icon')}<h2>${title}</h2><p>${hint}</p>${content}</section>`

  const switchUserButton = () => primary(t('shift.tillBusySwitch'), 'switch-staff', '', { icon: 'switch-user' })

  /**
   * Says who has to close the shift on this till: its cashier, or a manager if that cashier was dismissed or may not
   * close shifts.
   */
  function tillBusyText({ staffId, storeId }: Shift): string {
    const { state } = client
    const member = findById(state.staff, staffId)
    const canClose = member?.active !== false && roleCan(state, staffRole(state, member, storeId), 'shift.manage')
    return t(canClose ? 'shift.tillBusy' : 'shift.tillBusyManager', { name: staffName(state, staffId) })
  }

  /** A message for a cashier who can't open a shift, because a colleague's is still open on this till. */
  function tillBusy(): { title: string; text: string } | undefined {
    const shift = findBlockingShift()
    const name = shift && staffName(client.state, shift.staffId)
    return shift && { title: t('shift.tillBusyTitle', { name: name ?? '' }), text: tillBusyText(shift) }
  }

  /** Stands in place of the catalogue: a form that opens a shift, or why the user can't open one. */
  function shiftGate(): Markup {
    const busy = tillBusy()
    if (busy) return gatePanel(busy.title, busy.text, switchUserButton())
    const refusedOpening = findRefusedOpening()
    if (refusedOpening) {
      return gatePanel(
        t('syncStatus.type.shift.open'),
        signAgainHint(),
        primary(t('syncStatus.resign'), 'sync-resign', refusedOpening.id),
      )
    }
    if (!client.can('shift.manage')) {
      return gatePanel(t('shift.gateTitle'), t('auth.roleDenied'), switchUserButton())
    }
    const staff = activeStaff(client)
    if (!staff.length) {
      const create = client.role() === 'owner' && primary(t('shift.gateCreateStaff'), 'shift-create-staff')
      return gatePanel(t('shift.gateTitle'), t('shift.gateHint'), html`${notice(t('shift.noStaff'), 'warn')}${create}`)
    }
    if (hasNobodyToOpenFor()) return gatePanel(t('shift.gateTitle'), t('app.pinRequired'), switchUserButton())
    return gatePanel(
      t('shift.gateTitle'),
      t(canOpenForAnyone() ? 'shift.gateHint' : 'shift.gateHintOwn'),
      html`<form id="shift-open-form" novalidate>${cashField('shiftCash')}${operatorField('shiftStaff', staff)}<button type="submit" class="primary">${t('shift.openSubmit')}</button></form>`,
    )
  }

  const submitGate: SubmitHandler = async (form) => {
    const { shiftStaff, shiftCash } = formValues(form)
    await startShift({ staffId: shiftStaff, startingCash: shiftCash })
    client.render()
    client.toast(t('shift.opened'))
    focusWorkField(form.ownerDocument)
  }

  /** Shows the sheet that opens a shift. */
  function openShift(onOpened?: () => unknown): void {
    const staff = activeStaff(client)
    if (!staff.length) {
      if (client.role() !== 'owner') throw new Error(t('shift.noStaff'))
      deps.newMember(() => openShift(onOpened))
      return
    }
    const busy = findBlockingShift()
    if (busy) throw new Error(tillBusyText(busy))
    if (!client.can('shift.manage')) throw new Error(t('auth.roleDenied'))
    if (hasNobodyToOpenFor()) throw new Error(t('app.pinRequired'))
    const warning = elsewhereWarning(client.actor())
    const body = html`${notice(t('shift.openNotice'))}
      <div data-shift-elsewhere role="status" ${warning === '' && html`hidden`}>${warning}</div>
      ${cashField('startingCash')}${operatorField('staffId', staff)}`
    const submit: SubmitHandler = async (form) => {
      await startShift(formValues(form))
      finishSheet(client, t('shift.opened'))
      await onOpened?.()
    }
    client.showModal(t('shift.openTitle'), body, submit, {
      submit: t('shift.openSubmit'),
      cta: true,
      name: 'shift-open',
      autofocus: '[name="startingCash"]',
      change: [{ on: '[name="staffId"]', run: syncShiftElsewhere }],
      focus: [{ on: '[name="startingCash"]', run: (field) => field.select() }],
    })
  }

  /** Opens a missing shift before an action that needs one, and returns true if it did. */
  function openShiftFirst(action: string, onOpened: () => unknown): boolean {
    const needsDrawer = DRAWER_ACTIONS.includes(action) && lacksShift(client)
    if (needsDrawer) openShift(onOpened)
    return needsDrawer
  }

  return { needsShift, tillBusy, shiftGate, submitGate, openShift, openShiftFirst, startShift }
}
