import { findById } from '../../shared/core/validate.ts'
import { PAYMENT_PRESETS } from '../../shared/schemas/payment-methods.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { loadProfiles } from '../../shared/setup/profile.ts'
import { profilePlan } from '../../shared/setup/profile-plan.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { getLanguage, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { formValues } from '../ui/forms.ts'
import {
  chargesPresetFor,
  type Draft,
  emptyDraft,
  orderTypesPresetFor,
  pricesIncludeFor,
  profileType,
  SERVER_STORE_NAME,
  signupStart,
  storeRename,
} from './first-run-rules.ts'
import { STEP_COUNT, stepMarkup } from './first-run-steps.ts'
import { portalOwner } from './needs-onboarding.ts'
import { runPlan } from './run-plan.ts'
import { sampleCatalogue } from './samples.ts'

/** Three steps that set up a new shop, after which its owner can sell. Nothing is stored before the last. */

const PIN = /^\d{4,8}$/

export interface FirstRunDeps {
  page: Document
  hashPin(pin: string): Promise<Partial<Staff>>
  chooseDeviceLanguage(language: string): Promise<void>
}

type FirstRunClient = Pick<Client, 'state' | 'envelope' | 'command' | 'uid' | OpensSheets>

export function createOnboarding(client: FirstRunClient, deps: FirstRunDeps) {
  const profiles = loadProfiles()
  let step = 1
  let owner: Staff | undefined
  let draft = emptyDraft('', undefined)
  let isFinishing = false

  const firstStore = () => client.state.stores[0]
  const storeId = () => firstStore()?.id ?? MAIN_STORE

  function showStep(): void {
    const facts = {
      profiles,
      hasOwner: owner !== undefined,
      byAccount: client.envelope?.principal?.kind === 'staff',
    }
    client.showModal(t('onboarding.title'), stepMarkup(step, draft, facts), submit, {
      footer: false,
      hasSteps: true,
      name: 'first-run',
      change: [{ on: '[name="language"]', run: changeLanguage }],
    })
  }

  /** Copies the visible fields into the draft. */
  function updateDraft(form = deps.page.querySelector<HTMLFormElement>('#modal-form')): void {
    if (!form) return
    draft = { ...draft, ...(formValues(form) as Partial<Draft>) }
    draft.type = profileType(draft.profile) ?? draft.type
  }

  function assertName(name: string, key: 'onboarding.nameRequired' | 'onboarding.staffRequired'): void {
    if (!name.trim()) throw new FieldError(key === 'onboarding.nameRequired' ? 'businessName' : 'staffName', t(key))
  }

  function assertMember({ staffName, pin, pinConfirm }: Draft): void {
    assertName(staffName, 'onboarding.staffRequired')
    if (owner && !pin && !pinConfirm) return
    if (!PIN.test(pin)) throw new FieldError('pin', t('edit.pinFormat'))
    if (pin !== pinConfirm) throw new FieldError('pinConfirm', t('onboarding.pinMismatch'))
  }

  /** Another device has finished the steps in the meantime: its choices stay, since the shop may be selling already. */
  const isDoneElsewhere = (): boolean => !isFinishing && Boolean(client.state.settings.onboarding)

  async function submit(form: HTMLFormElement): Promise<void> {
    if (isDoneElsewhere()) return close('onboarding.done')
    updateDraft(form)
    if (step === 1) assertName(draft.businessName, 'onboarding.nameRequired')
    if (step === 2) assertMember(draft)
    if (step === STEP_COUNT) return finish()
    step += 1
    showStep()
  }

  async function addSamples(): Promise<void> {
    const { categories, items } = sampleCatalogue(draft.type, storeId(), t)
    // On a second try after a refusal, some samples exist and may have been sold: their stock stays.
    const rows = items.map((item) => {
      const { stockByStore, ...rest } = item
      return findById(client.state.items, item.id) ? rest : item
    })
    await client.command('entity.import', { entity: 'categories', rows: categories }, { entity: 'categories' })
    await client.command('entity.import', { entity: 'items', rows }, { entity: 'items' })
  }

  /** Sets taxes and service. Call it after the samples were added, so that a café's tax applies to them too. */
  async function setCharges(): Promise<void> {
    const { type, charges, pricesInclude } = draft
    const preset = chargesPresetFor(type, charges)
    if (preset) await client.command('settings.chargesPreset', { storeId: storeId(), ...preset })
    for (const row of orderTypesPresetFor(type, charges)) {
      await client.command('entity.upsert', row, { entity: 'orderTypes' })
    }
    const included = pricesIncludeFor(type, charges, pricesInclude)
    if (included) await client.command('entity.upsert', { id: storeId(), ...included }, { entity: 'stores' })
  }

  /**
   * Gives the first store the typed name. Without one, a store that still has the server's name gets that of the
   * business.
   */
  async function nameStore(): Promise<void> {
    const isUnnamed = firstStore()?.name === SERVER_STORE_NAME
    const renamedStore = storeRename(firstStore(), draft.storeName.trim() || (isUnnamed ? draft.businessName : ''))
    if (renamedStore) await client.command('entity.upsert', renamedStore, { entity: 'stores' })
  }

  /** Translates the preset names, which customers read on their receipts. */
  async function nameMethods(): Promise<void> {
    for (const [id, name] of Object.entries({ cash: t('schema.cash'), transfer: t('payment.transfer') })) {
      const method = findById(client.state.paymentMethods, id)
      if (!method || method.name !== findById(PAYMENT_PRESETS, id)?.name || method.name === name) continue
      await client.command('entity.upsert', { id, name }, { entity: 'paymentMethods' })
    }
  }

  async function hashedPinFields(): Promise<Partial<Staff>> {
    return draft.pin ? deps.hashPin(draft.pin) : {}
  }

  /** Applies the profile without order types: a café has its own, and where nobody eats, receipts would say "Dine in". */
  async function applyProfile(): Promise<void> {
    const profile = findById(profiles, draft.profile)
    if (!profile) return
    const adapted = { ...profile, orderTypes: [] }
    await runPlan(client, profilePlan(client.state, adapted, storeId(), { lang: getLanguage() }).commands)
  }

  async function finish(): Promise<void> {
    isFinishing = true
    const name = draft.staffName.trim()
    if (!owner) {
      const member = {
        id: draft.staffId,
        name,
        role: draft.role,
        active: true,
        language: null,
        ...(await hashedPinFields()),
      }
      await client.command('entity.upsert', member, { entity: 'staff' })
    }
    if (draft.sample) await addSamples()
    await setCharges()
    await nameStore()
    await nameMethods()
    await applyProfile()
    await client.command('settings.update', {
      businessName: draft.businessName.trim(),
      businessType: draft.type,
      currency: 'IDR',
      onboarding: 'done',
    })
    // Last, since a new PIN ends the owner's session.
    if (owner && (draft.pin || name !== owner.name)) {
      await client.command('entity.upsert', { id: owner.id, name, ...(await hashedPinFields()) }, { entity: 'staff' })
    }
    close('onboarding.done')
  }

  /** Translates the store's name, if it's still the server's, and never offers the steps again. */
  async function skip(): Promise<void> {
    if (isDoneElsewhere()) return close('onboarding.done')
    const renamedStore = firstStore()?.name === SERVER_STORE_NAME && storeRename(firstStore(), t('store.defaultName'))
    if (renamedStore) await client.command('entity.upsert', renamedStore, { entity: 'stores' })
    await client.command('settings.update', { onboarding: 'skipped' })
    close('onboarding.skipped')
  }

  function close(message: 'onboarding.done' | 'onboarding.skipped'): void {
    finishSheet(client, t(message))
  }

  function back(): void {
    updateDraft()
    step = Math.max(1, step - 1)
    showStep()
  }

  function open(): void {
    owner = portalOwner(client.state)
    isFinishing = false
    const start = signupStart(client.state)
    draft = { ...emptyDraft(client.uid(), owner), ...start.answers }
    step = start.step
    showStep()
  }

  async function changeLanguage(field: HTMLInputElement): Promise<void> {
    updateDraft()
    await deps.chooseDeviceLanguage(field.value)
    showStep()
  }

  return {
    open,
    actions: { 'onboarding-back': back, 'onboarding-skip': skip },
  } satisfies Screen & { open(): void }
}
