import type { Shift } from '../../shared/cash/rows.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { roleCan, runsShop, staffRole } from '../../shared/schemas/role-rights.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client, OpensSheets, SubmitHandler } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift } from '../client/money-shift.ts'
import { RESIGN_CODES } from '../device/refused/sign-again.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { focusWorkField } from '../ui/page-focus.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { isShiftClosed, openingOf } from './shift-facts.ts'

/** Opening a shift: in place of the catalogue while nobody answers for the drawer, or in a sheet. */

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

/** What their sheets take or give moves through a drawer: nobody fills one in, and reads at its end that none is open. */
export const NEED_DRAWER = [
  ...['refund-sale', 'settle-account', 'tf-settle', 'tf-settle-out', 'trade-collect', 'trade-collect-customer'],
  ...['deposit-take', 'order-deposit', 'prepaid-issue'],
]

export interface ShiftOpenDeps {
  /** Opens the form of a first member of the team. */
  newMember(saved: () => unknown): unknown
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

  const personal = () => client.state.settings.personalShifts === true
  const activeStaff = () => client.state.staff.filter(isActive)

  /** A colleague's shift that still holds this till: a cashier sells in their own shift only. */
  function tillBusyShift(): Shift | undefined {
    if (client.currentShift() || client.role() !== 'cashier' || personal()) return undefined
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
   * A shift that was opened offline, by a member whose rights or PIN had changed. Another shift in its place would shut out this
   * one, with all its sales: it is signed again first. Offline no PIN is renewed, and the shop has to sell.
   */
  const refusedOpening = () => {
    if (client.networkDown()) return undefined
    const member = findById(client.state.staff, client.actor())
    return client.envelope?.rejected?.findLast(
      ({ code, command }) =>
        command.type === 'shift.open' && command.actor === member?.id && RESIGN_CODES.includes(code),
    )
  }
  const resignHint = () => t('syncStatus.resignHelp', { name: staffName(client.state, client.actor()) })

  /** An owner or a manager opens for anyone; everybody else for themselves. */
  const opensForAnyone = () => !personal() && runsShop(client.role())
  /** Whoever signed in by the owner's key is no member, and has no shift of their own to open. */
  const opensNone = () => !opensForAnyone() && !findById(activeStaff(), client.actor())

  function operatorField(name: string, staff: readonly Staff[]): Markup {
    const actor = client.actor()
    if (!opensForAnyone()) {
      return html`<input type="hidden" name="${name}" value="${actor}">`
    }
    const preset = findById(staff, actor) ?? staff[0]
    return field(name, t('common.operator'), preset?.id, 'select', { options: staff, full: true })
  }

  function shiftElsewhere(staffId: unknown): Shift | undefined {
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
    const shift = shiftElsewhere(staffId)
    if (!shift) return ''
    const store = nameOfStore(client.state, shift.storeId)
    const params = { name: staffName(client.state, shift.staffId), store, time: formatDate(openingOf(shift)) }
    return notice(t('shift.openElsewhere', params), 'warn')
  }

  /** Another operator was chosen in the open sheet. */
  function syncShiftElsewhere({ form, value }: HTMLInputElement): void {
    const place = form?.querySelector<HTMLElement>('[data-shift-elsewhere]')
    if (!place) return
    const warning = elsewhereWarning(value)
    fill(place, html`${warning}`)
    place.hidden = warning === ''
  }

  async function startShift({ staffId, startingCash }: Partial<FormValues>): Promise<void> {
    if (refusedOpening()) throw new Error(resignHint())
    await client.command('shift.open', {
      id: client.uid(),
      storeId: client.page.activeStore,
      staffId: String(staffId ?? ''),
      startingCash: Number(startingCash || 0),
    })
  }

  const gate = (title: string, hint: Content, inside: Content): Markup =>
    html`<section class="shift-gate panel">${uiIcon('shifts', 'gate-icon')}<h2>${title}</h2><p>${hint}</p>${inside}</section>`

  const switchUser = () => primary(t('shift.tillBusySwitch'), 'switch-staff', '', { icon: 'switch-user' })

  /** Who has to close the shift that holds this till: its cashier, or a manager where that cashier was dismissed at work. */
  function tillBusyText({ staffId, storeId }: Shift): string {
    const { state } = client
    const member = findById(state.staff, staffId)
    const closes = member?.active !== false && roleCan(state, staffRole(state, member, storeId), 'shift.manage')
    return t(closes ? 'shift.tillBusy' : 'shift.tillBusyManager', { name: staffName(state, staffId) })
  }

  function tillBusy(): { title: string; text: string } | undefined {
    const shift = tillBusyShift()
    const name = shift && staffName(client.state, shift.staffId)
    return shift && { title: t('shift.tillBusyTitle', { name: name ?? '' }), text: tillBusyText(shift) }
  }

  function shiftGate(): Markup {
    const busy = tillBusy()
    if (busy) return gate(busy.title, busy.text, switchUser())
    const refused = refusedOpening()
    if (refused) {
      return gate(
        t('syncStatus.type.shift.open'),
        resignHint(),
        primary(t('syncStatus.resign'), 'sync-resign', refused.id),
      )
    }
    if (!client.can('shift.manage')) {
      return gate(t('shift.gateTitle'), t('auth.roleDenied'), switchUser())
    }
    const staff = activeStaff()
    if (!staff.length) {
      const create = client.role() === 'owner' && primary(t('shift.gateCreateStaff'), 'shift-create-staff')
      return gate(t('shift.gateTitle'), t('shift.gateHint'), html`${notice(t('shift.noStaff'), 'warn')}${create}`)
    }
    if (opensNone()) return gate(t('shift.gateTitle'), t('app.pinRequired'), switchUser())
    return gate(
      t('shift.gateTitle'),
      t(opensForAnyone() ? 'shift.gateHint' : 'shift.gateHintOwn'),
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

  /** Opens a shift, and `then` takes up what waited for it. */
  function openShift(then?: () => unknown): void {
    const staff = activeStaff()
    if (!staff.length) {
      if (client.role() !== 'owner') throw new Error(t('shift.noStaff'))
      deps.newMember(() => openShift(then))
      return
    }
    const busy = tillBusyShift()
    if (busy) throw new Error(tillBusyText(busy))
    if (!client.can('shift.manage')) throw new Error(t('auth.roleDenied'))
    if (opensNone()) throw new Error(t('app.pinRequired'))
    const warning = elsewhereWarning(client.actor())
    const body = html`${notice(t('shift.openNotice'))}
      <div data-shift-elsewhere role="status" ${warning === '' && html`hidden`}>${warning}</div>
      ${cashField('startingCash')}${operatorField('staffId', staff)}`
    const submit: SubmitHandler = async (form) => {
      await startShift(formValues(form))
      finishSheet(client, t('shift.opened'))
      await then?.()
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

  /** Opens a shift before what somebody pressed, where that needs one. */
  function opensBefore(action: string, then: () => unknown): boolean {
    const waits = NEED_DRAWER.includes(action) && lacksShift(client)
    if (waits) openShift(then)
    return waits
  }

  return { needsShift, tillBusy, shiftGate, submitGate, openShift, opensBefore, startShift }
}
