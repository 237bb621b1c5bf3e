import '../../ui/styles/punch.css'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { selfieMode } from '../../../shared/plugins/team/time-entries.ts'
import { fromWitaInput, witaDay, witaInput } from '../../../shared/plugins/team/wita.ts'
import { DEMO_PIN } from '../../../shared/setup/demo.ts'
import { activeStaff } from '../../access/active-staff.ts'
import { pinPadHtml, retryPin } from '../../access/pin-pad.ts'
import { opensWithDemoPin } from '../../access/staff-grants.ts'
import type { Client, CommandOptions, OpensSheets } from '../../client/client.ts'
import type { StaffGrant } from '../../client/signed-in.ts'
import { failure } from '../../device/failure.ts'
import { t } from '../../i18n.ts'
import { roleName } from '../../shell/role-name.ts'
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
  PUNCH_ICONS,
  type Punch,
  type Standing,
  standingOf,
  timeText,
  unended,
} from './clock-words.ts'

/** The shared till: a face, what to record, the PIN. Whoever sells there goes on as before. */

type PunchClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'command' | 'sync' | 'uid' | 'now' | 'actor' | OpensSheets
>

export interface PunchDeps {
  document: Document
  verifyStaffPin(staffId: string, pin: string): Promise<StaffGrant | null>
  /** By the camera that looks at whoever holds the device; nothing when they change their mind. */
  takeSelfie(): Promise<string | null>
}

/** The first time after their last punch at which the clock shows what they typed. */
function leftAt({ clockIn, breaks }: TimeEntry, time: string): string | null {
  const last = breaks.at(-1)?.end ?? breaks.at(-1)?.start ?? clockIn
  const day = witaDay(last)
  const later = `${day}T${time}` > witaInput(last) ? day : shiftDay(day, 1)
  return fromWitaInput(`${later}T${time}`)
}

export function createPunchSheet(client: PunchClient, deps: PunchDeps) {
  const { document } = deps
  let selfie = ''

  const now = () => Date.parse(client.now())
  const mode = () => selfieMode(client.state, client.page.activeStore)
  const standing = (staffId: string) => standingOf(client.state, staffId, now(), client.envelope)

  function selfieBlock(): Markup {
    const face = selfie
      ? html`<img class="selfie-face" src="${selfie}" alt="${t('timeclock.selfieAlt')}">`
      : html`<span class="selfie-face">${uiIcon('person')}</span>`
    return html`<div class="punch-selfie">${face}<span><b>${t('timeclock.selfie')}</b>${
      mode() === 'required' && html`<small>${t('common.required')}</small>`
    }</span><button type="button" class="ghost" ${clockAction('selfie')}>${uiIcon('camera')}${t('timeclock.takeSelfie')}</button></div>`
  }

  /** Whoever went home without a word says when, and starts the new day with the same PIN. */
  function forgottenBlock({ clockIn }: TimeEntry): Markup {
    const since = `${dayWithWeekday(clockIn)}, ${timeText(clockIn)}`
    return html`${notice(t('timeclock.forgotten', { since }), 'warn')}${field('leftAt', t('timeclock.leftAt'), '', 'time')}`
  }

  function choices(shown: Standing, chosen: Punch | undefined): Markup {
    const { text, tone, offers } = shown
    const forgotten = unended(shown, chosen)
    const choice = (kind: Punch) =>
      html`<label class="choice"><input type="radio" ${attributes({ name: 'punch', value: kind, checked: kind === chosen })}>${uiIcon(PUNCH_ICONS[kind])}<span class="choice-name">${t(`timeclock.punch.${kind}`)}</span></label>`
    return html`<p class="punch-now"><b class="amount" data-clock-now>${timeText(now())}</b>${!forgotten && statusLine(text, tone)}</p>
      ${forgotten && forgottenBlock(forgotten)}
      <div class="choice-row" role="radiogroup" aria-label="${t('timeclock.chooseAction')}">${offers.map(choice)}</div>${
        chosen === 'in' && mode() !== 'off' && selfieBlock()
      }`
  }

  const place = () => document.querySelector('#modal-root .punch')
  const form = () => place()?.closest('form')

  /** What stands between the faces and the keys follows who was chosen, and what. */
  function redraw(wanted?: string): void {
    const [between, open] = [place(), form()]
    if (!between || !open) return
    const staffId = formText(open, 'staffId')
    const left = formText(open, 'leftAt')
    const shown = standing(staffId)
    updateContent(
      between,
      staffId ? choices(shown, shown.offers.find((kind) => kind === wanted) ?? shown.offers[0]) : html``,
    )
    const leftField = between.querySelector<HTMLInputElement>('[name="leftAt"]')
    // The time at which somebody left is that person's only.
    if (leftField) leftField.value = wanted ? left : ''
  }

  /** Somebody who clocked in at another till a minute ago wants to leave, not to come. */
  async function catchUp(): Promise<void> {
    const open = form()
    if (!open || client.envelope?.demo) return
    await client.sync(false)
    const shown = [...open.querySelectorAll<HTMLInputElement>('[name="punch"]')].map(({ value }) => value)
    const offered = standing(formText(open, 'staffId')).offers
    if (form() === open && shown.join() !== offered.join()) redraw(formText(open, 'punch'))
  }

  async function takeSelfie(): Promise<void> {
    const before = form()
    const staffId = before && formText(before, 'staffId')
    const photo = await deps.takeSelfie()
    // The camera is slow: another face may be chosen by now.
    if (!photo || !before || form() !== before || formText(before, 'staffId') !== staffId) return
    selfie = photo
    redraw('in')
  }

  async function record(kind: Punch, left: string | null, as: CommandOptions): Promise<void> {
    const { activeStore: storeId } = client.page
    if (left) {
      const typed = { storeId, clockOut: left, reason: t('timeclock.forgottenReason') }
      await client.command('staff.clock.out', typed, as)
    }
    const photos = selfie ? { photos: [selfie] } : {}
    if (kind === 'in') await client.command('staff.clock.in', { id: client.uid(), storeId, ...photos }, as)
    else if (!left) await client.command(`staff.clock.${kind}`, { storeId }, as)
  }

  async function submit(open: HTMLFormElement): Promise<void> {
    const { staffId, pin } = formValues(open)
    const member = findById(client.state.staff, staffId)
    const shown = standing(String(staffId ?? ''))
    const kind = shown.offers.find((offer) => offer === formText(open, 'punch'))
    if (!kind) throw failure('timeclock.chooseAction')
    if (kind === 'in' && mode() === 'required' && !selfie) throw failure('error.SELFIE_REQUIRED')
    const forgotten = unended(shown, kind)
    const left = forgotten && leftAt(forgotten, formText(open, 'leftAt'))
    if (forgotten && !left) throw failure('timeclock.leftAtMissing')

    let grant: StaffGrant | null
    try {
      grant = await deps.verifyStaffPin(String(staffId ?? ''), String(pin ?? ''))
    } catch (error) {
      retryPin(open, error)
      throw error
    }
    // Somebody closed the sheet, or another punch began, while the PIN was checked.
    if (!isFormOpen(open)) return
    try {
      await record(kind, left, { as: grant ?? { staffId: String(staffId) } })
    } catch (error) {
      // Another till may have changed what this one can record.
      redraw(kind)
      throw error
    }
    selfie = ''
    client.closeModal()
    client.render()
    const time = timeText(left && kind === 'out' ? left : client.now())
    client.toast(t(`timeclock.done.${kind}`, { name: member?.name ?? '', time }))
  }

  function openPunch(staffId = '', wanted = ''): void {
    selfie = ''
    const staff = activeStaff(client)
    const selected = [staffId, client.actor()].find((id) => findById(staff, id)) ?? staff[0]?.id ?? ''
    const shown = standing(selected)
    const chosen = shown.offers.find((kind) => kind === wanted) ?? shown.offers[0]
    const pad = pinPadHtml({
      staff,
      selected,
      submitLabel: t('timeclock.punchSubmit'),
      roleName: (role) => roleName(client.state, role),
      between: html`<div class="punch stack">${selected && choices(shown, chosen)}</div>`,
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
            // One member's face never goes on another's entry.
            selfie = ''
            redraw()
          },
        },
        { on: '[name="punch"]', run: ({ value }) => redraw(value) },
      ],
    })
    void catchUp()
    document.querySelector('#modal-root .person.active')?.scrollIntoView({ block: 'nearest', inline: 'center' })
  }

  return { openPunch, takeSelfie }
}
