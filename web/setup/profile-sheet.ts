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

/** A starting profile for a store that runs already: what it would set, then a tap that sets it. */

type ProfileClient = Pick<Client, 'state' | 'command' | OpensSheets>

const planList = (lines: readonly string[], icon: IconName, className = ''): Markup =>
  html`<ul class="plan ${className}">${lines.map((line) => html`<li>${uiIcon(icon)}${line}</li>`)}</ul>`

export function createProfileSheet(client: ProfileClient) {
  const profiles = loadProfiles()
  const first: { storeId: string; profile: ProfileId } = { storeId: '', profile: 'cafe' }
  let chosen = first

  const stores = () => client.state.stores.filter(isActive)

  function plan() {
    const profile = findById(profiles, chosen.profile)
    return profilePlan(client.state, profile, chosen.storeId, { lang: getLanguage() })
  }

  function show(changed = ''): void {
    const open = stores()
    const last = open.at(-1)
    if (!last) return
    if (!findById(open, chosen.storeId)) chosen = { ...chosen, storeId: last.id }
    const { commands, ignored } = plan()
    const names = profiles.map(({ id }) => ({ id, name: t(`profiles.${id}.name`) }))
    const shops = open.map(({ id, name }) => ({ id, name: name || id }))
    const lines = commands.map((command) => planLine(command, client.state))
    const kept = ignored.map((entry) => ignoredLine(entry, client.state))
    const body = html`<p class="muted">${t('profiles.consoleHelp')}</p>
      <div class="form-grid">${field('storeId', t('cus.store'), chosen.storeId, 'select', { options: shops })}${field(
        'profile',
        t('profiles.label'),
        chosen.profile,
        'select',
        { options: names },
      )}</div>
      <p>${t(`profiles.${chosen.profile}.help`)}</p>
      ${fieldGroup(t('profiles.preview'), lines.length ? planList(lines, 'check') : html`<p>${t('profiles.nothing')}</p>`)}
      ${kept.length > 0 && fieldGroup(t('profiles.ignored'), planList(kept, 'minus', 'is-kept'))}`
    client.showModal(t('profiles.title'), body, apply, {
      submit: t('profiles.apply'),
      name: 'starting-profile',
      change: [{ on: 'select', run: choose }],
      ...(changed && { autofocus: `[name="${changed}"]` }),
    })
  }

  async function apply(): Promise<void> {
    const { commands } = plan()
    await runPlan(client, commands)
    finishSheet(client, t('profiles.applied', { count: commands.length }))
  }

  const choose = (field: HTMLInputElement) => {
    chosen = { ...chosen, [field.name]: field.value }
    show(field.name)
  }

  return {
    actions: {
      'profile-open': () => {
        chosen = first
        show()
      },
    },
  } satisfies Screen
}
