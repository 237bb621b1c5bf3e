/*
 * Shows a modal in which a member is selected, a punch chosen and a PIN typed, and then sends the
 * clock commands under that member's id. The choices depend on the member's current status, so
 * they are redrawn when the member or punch changes, after a selfie, after a failed command and
 * when a sync brings other options. Submitting checks the choice, then the PIN, then records, and
 * closes the sheet last. The selfie is kept in the closure between these steps and belongs to the
 * selected member only.
 */
import '../../ui/styles/punch.css'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { selfieMode } from '../../../shared/plugins/team/time-entries.ts'
import { fromWitaInput, witaDay, witaInput } from '../../../shared/plugins/team/wita.ts'
import { DEMO_PIN } from '../../../shared/setup/demo.ts'
import { pinPadHtml, resetPinEntry } from '../../access/pin-pad.ts'
import { opensWithDemoPin } from '../../access/staff-grants.ts'
import type { Client, CommandOptions, OpensSheets } from '../../client/client.ts'
import type { StaffGrant } from '../../client/signed-in.ts'
import { failure } from '../../device/failure.ts'
import { t } from '../../i18n.ts'
import { roleName } from '../../shell/role-name.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { field } from '../../ui/fields.ts'
import { formText, formValues, isFormOpen } from '../../ui/forms.ts'
import { attributes, html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { statusLine } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { updateContent } from '../../ui/update-element.ts'
import {
  clockAction,
  dayWithWeekday,
  entryToEnd,
  type MemberStatus,
  memberStatus,
  PUNCH_ICONS,
  type Punch,
  timeText,
} from './clock-status.ts'

/** The sheet for punches at a shared till: member, punch and PIN. The member who sells there stays signed in. */

type PunchClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'command' | 'sync' | 'uid' | 'now' | 'actor' | OpensSheets
>

export interface PunchDeps {
  document: Document
  /**
   * Rejects if the check fails; `submit` then resets the PIN entry and records nothing.
   */
  verifyStaffPin(staffId: string, pin: string): Promise<StaffGrant | null>
  /** Uses the front camera; null if the member cancels. */
  takeSelfie(): Promise<string | null>
}

/** The first instant after the last punch that has the typed time of day. */
function resolveClockOut({ clockIn, breaks }: TimeEntry, time: string): string | null {
  // The latest known instant of the entry: the end of the last break, the start of that break if
  // it is still open, or the clock-in if there were no breaks.
  const lastPunch = breaks.at(-1)?.end ?? breaks.at(-1)?.start ?? clockIn
  const day = witaDay(lastPunch)
  // Both sides have the form `YYYY-MM-DDTHH:mm`, so comparing text compares time. After a last
  // punch at 18:05, a typed 23:10 falls on the same day and 02:00 on the next. The comparison is
  // strict, so 18:05 itself also moves to the next day.
  const clockOutDay = `${day}T${time}` > witaInput(lastPunch) ? day : shiftDay(day, 1)
  return fromWitaInput(`${clockOutDay}T${time}`)
}

export function createPunchSheet(client: PunchClient, deps: PunchDeps) {
  const { document } = deps
  // Kept outside the form because redrawing replaces the markup around the picture. An empty
  // string means that none was taken.
  let selfie = ''

  // These are functions because the state, the store and the time can change while the sheet is
  // open; each call reads them afresh.
  const nowMs = () => Date.parse(client.now())
  const currentSelfieMode = () => selfieMode(client.state, client.page.activeStore)
  const currentStatus = (staffId: string) => memberStatus(client.state, staffId, nowMs())

  function selfieBlock(): Markup {
    const face = selfie
      ? html`<img class="selfie-face" src="${selfie}" alt="${t('timeclock.selfieAlt')}">`
      : html`<span class="selfie-face">${uiIcon('person')}</span>`
    return html`<div class="punch-selfie">${face}<span><b>${t('timeclock.selfie')}</b>${
      currentSelfieMode() === 'required' && html`<small>${t('common.required')}</small>`
    }</span><button type="button" class="ghost" ${clockAction('selfie')}>${uiIcon('camera')}${t('timeclock.takeSelfie')}</button></div>`
  }

  /** Asks members who forgot to clock out for the time. The same PIN also starts their new day. */
  function forgottenBlock({ clockIn }: TimeEntry): Markup {
    const clockInText = `${dayWithWeekday(clockIn)}, ${timeText(clockIn)}`
    return html`${notice(t('timeclock.forgotten', { since: clockInText }), 'warn')}${field('leftAt', t('timeclock.leftAt'), '', 'time')}`
  }

  function punchChoices(status: MemberStatus, selected: Punch | undefined): Markup {
    const { text, tone, offers } = status
    // An entry that was left running changes the block: the status line gives way to the warning
    // and the field for the time of leaving.
    const forgottenEntry = entryToEnd(status, selected)
    const punchOption = (kind: Punch) =>
      html`<label class="choice"><input type="radio" ${attributes({ name: 'punch', value: kind, checked: kind === selected })}>${uiIcon(PUNCH_ICONS[kind])}<span class="choice-name">${t(`timeclock.punch.${kind}`)}</span></label>`
    return html`<p class="punch-now"><b class="amount" data-clock-now>${timeText(nowMs())}</b>${!forgottenEntry && statusLine(text, tone)}</p>
      ${forgottenEntry && forgottenBlock(forgottenEntry)}
      <div class="choice-row" role="radiogroup" aria-label="${t('timeclock.chooseAction')}">${offers.map(punchOption)}</div>${
        selected === 'in' && currentSelfieMode() !== 'off' && selfieBlock()
      }`
  }

  // Looked up anew each time. The result is undefined or another form once the sheet was closed or
  // replaced, which is how the asynchronous functions below notice it.
  const findChoices = () => document.querySelector('#modal-root .punch')
  const findForm = () => findChoices()?.closest('form')

  /** Updates the part between members and PIN pad to the selected member and punch. */
  function redrawChoices(preferred?: string): void {
    // `preferred` is the punch to keep selected. If it is no longer offered, or none is given, the
    // first offer is taken.
    const [container, form] = [findChoices(), findForm()]
    if (!container || !form) return
    const staffId = formText(form, 'staffId')
    // Has to be read before `updateContent`, which replaces the field; the value is put back
    // afterwards.
    const typedTime = formText(form, 'leftAt')
    const status = currentStatus(staffId)
    updateContent(
      container,
      staffId ? punchChoices(status, status.offers.find((kind) => kind === preferred) ?? status.offers[0]) : html``,
    )
    const timeField = container.querySelector<HTMLInputElement>('[name="leftAt"]')
    // A typed time is dropped if another member was selected.
    if (timeField) timeField.value = preferred ? typedTime : ''
  }

  /** Syncs first: a member who has just clocked in at another till wants to clock out, not in. */
  async function refreshChoices(): Promise<void> {
    const form = findForm()
    if (!form || client.envelope?.demo) return
    await client.sync(false)
    const shownPunches = [...form.querySelectorAll<HTMLInputElement>('[name="punch"]')].map(({ value }) => value)
    const possiblePunches = currentStatus(formText(form, 'staffId')).offers
    // Redraws only if this sheet is still the open one and the options really differ, for example
    // `in` on screen but `out` after the sync. Otherwise the member's input is left alone.
    if (findForm() === form && shownPunches.join() !== possiblePunches.join()) redrawChoices(formText(form, 'punch'))
  }

  async function takeSelfie(): Promise<void> {
    const form = findForm()
    const staffId = form && formText(form, 'staffId')
    const photo = await deps.takeSelfie()
    // The camera is slow: another member may be selected by now.
    if (!photo || !form || findForm() !== form || formText(form, 'staffId') !== staffId) return
    selfie = photo
    // The picture belongs to clocking in, and its block is drawn for that punch only.
    redrawChoices('in')
  }

  async function recordPunch(kind: Punch, clockOutAt: string | null, options: CommandOptions): Promise<void> {
    const { activeStore: storeId } = client.page
    // A forgotten entry is ended first. For `in`, the new entry follows, and it isn't sent if
    // ending the old one fails. For `out`, this command is all there is to do, which is why the
    // last branch below is skipped when `clockOutAt` is set.
    if (clockOutAt) {
      const data = { storeId, clockOut: clockOutAt, reason: t('timeclock.forgottenReason') }
      await client.command('staff.clock.out', data, options)
    }
    const photos = selfie ? { photos: [selfie] } : {}
    if (kind === 'in') await client.command('staff.clock.in', { id: client.uid(), storeId, ...photos }, options)
    else if (!clockOutAt) await client.command(`staff.clock.${kind}`, { storeId }, options)
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const { staffId, pin } = formValues(form)
    const member = findById(client.state.staff, staffId)
    const status = currentStatus(String(staffId ?? ''))
    // The status is computed again on submit, so a punch that was on screen but is no longer
    // possible is not accepted.
    const kind = status.offers.find((offer) => offer === formText(form, 'punch'))
    if (!kind) throw failure('timeclock.chooseAction')
    // This and the checks around it precede the PIN check, so a missing choice, selfie or time is
    // reported without calling `verifyStaffPin`.
    if (kind === 'in' && currentSelfieMode() === 'required' && !selfie) throw failure('error.SELFIE_REQUIRED')
    const forgottenEntry = entryToEnd(status, kind)
    const clockOutAt = forgottenEntry && resolveClockOut(forgottenEntry, formText(form, 'leftAt'))
    if (forgottenEntry && !clockOutAt) throw failure('timeclock.leftAtMissing')

    let grant: StaffGrant | null
    try {
      grant = await deps.verifyStaffPin(String(staffId ?? ''), String(pin ?? ''))
    } catch (error) {
      // The error is handed to the PIN pad and then thrown on, so the caller of `submit` learns of
      // the failure too.
      resetPinEntry(form, error)
      throw error
    }
    // The sheet may have been closed, or another one opened, while the PIN was checked.
    if (!isFormOpen(form)) return
    try {
      await recordPunch(kind, clockOutAt, { as: grant ?? { staffId: String(staffId) } })
    } catch (error) {
      // Another till may have changed which punches are possible.
      redrawChoices(kind)
      // Leaves before the selfie is cleared and the sheet closed, so the member can try again with
      // the same picture.
      throw error
    }
    selfie = ''
    client.closeModal()
    client.render()
    // A forgotten clock-out is confirmed with the time that was typed. If somebody left at 23:10
    // and punches at 08:00, `out` reports 23:10, whereas `in` reports 08:00 for the new entry.
    const time = timeText(clockOutAt && kind === 'out' ? clockOutAt : client.now())
    client.toast(t(`timeclock.done.${kind}`, { name: member?.name ?? '', time }))
  }

  function openPunch(staffId = '', preferred = ''): void {
    selfie = ''
    const staff = activeStaff(client)
    // Takes the requested member, else the current actor, else the first active member. The first
    // two count only if they are among the active staff; with no staff at all, nothing is selected
    // and the choices stay empty.
    const selected = [staffId, client.actor()].find((id) => findById(staff, id)) ?? staff[0]?.id ?? ''
    const status = currentStatus(selected)
    const selectedPunch = status.offers.find((kind) => kind === preferred) ?? status.offers[0]
    const pad = pinPadHtml({
      staff,
      selected,
      submitLabel: t('timeclock.punchSubmit'),
      roleName: (role) => roleName(client.state, role),
      between: html`<div class="punch stack">${selected && punchChoices(status, selectedPunch)}</div>`,
    })
    const body = html`<div class="punch-sheet stack loose">${notice(t('timeclock.punchNotice'))}${pad}${opensWithDemoPin(client.envelope) && notice(t('pin.demoCode', { pin: DEMO_PIN }))}</div>`
    client.showModal(t('timeclock.punchTitle'), body, submit, {
      wide: true,
      footer: false,
      safeToLeave: true,
      name: 'timeclock-punch',
      autofocus: '[data-pin-input]',
      change: [
        {
          on: '[data-pin-staff]',
          run() {
            // A selfie must never end up in another member's entry.
            selfie = ''
            redrawChoices()
          },
        },
        { on: '[name="punch"]', run: ({ value }) => redrawChoices(value) },
      ],
    })
    // Needs the form in the document, so it comes after `showModal`. It isn't awaited: the sheet
    // can be used at once and is corrected when the sync is done.
    void refreshChoices()
    document.querySelector('#modal-root .person.active')?.scrollIntoView({ block: 'nearest', inline: 'center' })
  }

  return { openPunch, takeSelfie }
}
