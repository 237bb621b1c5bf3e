/*
 * Opens a sheet in which the user picks a store and a starting profile, previews the plan, and
 * applies it. The selection lives in `choice`, which the functions inside `createProfileSheet`
 * share. Each change of a select replaces `choice` and shows the whole sheet again, with a new
 * plan. The preview and the submission both plan from the current state, so nothing planned is
 * kept between them.
 */
import { findById, isActive } from '../../shared/core/validate.ts'
import { loadProfiles, type ProfileId } from '../../shared/setup/profile.ts'
import { profilePlan } from '../../shared/setup/profile-plan.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { getLanguage, t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ignoredLine, planLine } from './plan-texts.ts'
import { runPlan } from './run-plan.ts'

/** Applies a starting profile to an existing store, after a preview. */

type ProfileClient = Pick<Client, 'state' | 'command' | OpensSheets>

const planList = (lines: readonly string[], icon: IconName, className = ''): Markup =>
  html`<ul class="plan ${className}">${lines.map((line) => html`<li>${uiIcon(icon)}${line}</li>`)}</ul>`

export function createProfileSheet(client: ProfileClient) {
  const profiles = loadProfiles()
  const initialChoice: { storeId: string; profile: ProfileId } = { storeId: '', profile: 'cafe' }
  // Replace this object, never mutate it: `initialChoice` is the same object, and it is used again
  // each time the sheet is opened.
  let choice = initialChoice

  const activeStores = () => client.state.stores.filter(isActive)

  function createPlan() {
    const profile = findById(profiles, choice.profile)
    return profilePlan(client.state, profile, choice.storeId, { lang: getLanguage() })
  }

  function showSheet(changedField = ''): void {
    const stores = activeStores()
    // The last active store is the default. With no active store the sheet doesn't open.
    const lastStore = stores.at(-1)
    if (!lastStore) return
    // Must come before `createPlan`, which reads `choice.storeId`. It fills in the first choice
    // and also replaces a store that is no longer active.
    if (!findById(stores, choice.storeId)) choice = { ...choice, storeId: lastStore.id }
    const { commands, ignored } = createPlan()
    const profileOptions = profiles.map(({ id }) => ({ id, name: t(`profiles.${id}.name`) }))
    const storeOptions = stores.map(({ id, name }) => ({ id, name: name || id }))
    const lines = commands.map((command) => planLine(command, client.state))
    const ignoredLines = ignored.map((entry) => ignoredLine(entry, client.state))
    const body = html`<p class="muted">${t('profiles.consoleHelp')}</p>
      <div class="form-grid">${field('storeId', t('cus.store'), choice.storeId, 'select', { options: storeOptions })}${field(
        'profile',
        t('profiles.label'),
        choice.profile,
        'select',
        { options: profileOptions },
      )}</div>
      <p>${t(`profiles.${choice.profile}.help`)}</p>
      ${fieldGroup(t('profiles.preview'), lines.length ? planList(lines, 'check') : html`<p>${t('profiles.nothing')}</p>`)}
      ${ignoredLines.length > 0 && fieldGroup(t('profiles.ignored'), planList(ignoredLines, 'minus', 'is-kept'))}`
    // Showing the modal again would lose the user's place, so the select that was just changed is
    // named for the focus.
    client.showModal(t('profiles.title'), body, apply, {
      submit: t('profiles.apply'),
      name: 'starting-profile',
      change: [{ on: 'select', run: changeChoice }],
      ...(changedField && { autofocus: `[name="${changedField}"]` }),
    })
  }

  async function apply(): Promise<void> {
    // Plans again, since the state may have changed after the preview was drawn.
    const { commands } = createPlan()
    // This throws if a row was refused, so the message with the count appears only when everything
    // was accepted.
    await runPlan(client, commands)
    finishSheet(client, t('profiles.applied', { count: commands.length }))
  }

  const changeChoice = (field: HTMLInputElement) => {
    // The names of the two selects must equal the keys of `choice`, `storeId` and `profile`.
    choice = { ...choice, [field.name]: field.value }
    showSheet(field.name)
  }

  return {
    actions: {
      'profile-open': () => {
        choice = initialChoice
        showSheet()
      },
    },
  } satisfies Screen
}
