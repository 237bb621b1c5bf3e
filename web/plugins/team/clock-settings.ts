/*
 * Shows one form for the time clock and saves it with a single command. Field names are built from
 * store and member ids, and `save` reads them back with the same lists, so both sides have to use
 * the same prefixes. What was stored serves twice: it fills the fields, and it is the measure of
 * what has changed.
 */
import { clockConfig, SELFIE_MODES, selfieMode } from '../../../shared/plugins/team/time-entries.ts'
import type { Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { t } from '../../i18n.ts'
import { activeStores } from '../../settings/plugin-changes.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { field, fieldGroup } from '../../ui/fields.ts'
import { formChoice, formText } from '../../ui/forms.ts'
import { html } from '../../ui/html.ts'

/** Settings of the time clock: selfies by store, planned starts by member, and the grace. */

type SettingsClient = Pick<Client, 'state' | 'command' | OpensSheets>

export function openClockSettings(client: SettingsClient): void {
  const { state } = client
  const { plannedStart, lateGraceMinutes } = clockConfig(state)
  const [stores, staff] = [activeStores(state), activeStaff(client)]
  const modes = SELFIE_MODES.map((id) => ({ id, name: t(`timeclock.selfieMode.${id}`) }))
  const selfies = stores.map(({ id, name }) =>
    field(`selfie-${id}`, name, selfieMode(state, id), 'select', { options: modes }),
  )
  // A member without a planned start gets an empty field.
  const starts = staff.map(({ id, name }) => field(`start-${id}`, name, plannedStart[id] ?? '', 'time'))
  const grace = field('grace', t('timeclock.grace'), lateGraceMinutes, 'number', { min: 0, max: 240, step: 1 })
  const body = html`${fieldGroup(t('timeclock.selfiePerStore'), selfies)}${fieldGroup(t('timeclock.plannedStart'), starts)}${grace}<p class="muted full">${t('timeclock.witaHint')}</p>`

  async function save(form: HTMLFormElement): Promise<void> {
    // Only what was changed here: a colleague may have changed the rest since the sheet was opened.
    const modes = stores.map(({ id }) => [id, formChoice(form, `selfie-${id}`, SELFIE_MODES) ?? 'off'] as const)
    // An empty field left alone equals the missing value and isn't sent. Clearing '09:00' gives
    // '', which differs and is sent, so a planned start can be removed.
    const starts = staff.map(({ id }) => [id, formText(form, `start-${id}`)] as const)
    // A cleared field counts as 0 minutes, not as unchanged: with 10 stored, 0 is sent.
    const grace = Number(formText(form, 'grace') || 0)
    await client.command('staff.clock.config', {
      selfie: Object.fromEntries(modes.filter(([id, mode]) => mode !== selfieMode(state, id))),
      plannedStart: Object.fromEntries(starts.filter(([id, start]) => start !== (plannedStart[id] ?? ''))),
      ...(grace !== lateGraceMinutes && { lateGraceMinutes: grace }),
    })
    finishSheet(client, t('timeclock.settingsSaved'))
  }
  client.showModal(t('timeclock.settings'), body, save, { name: 'timeclock-settings' })
}
