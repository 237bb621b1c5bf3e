/*
 * Runs the first steps against an in-memory shop, from the typed answers to the resulting state.
 * `firstRun` replaces the client: commands run on the shared test state, and the latest sheet is
 * kept so that `next` can submit it. The tests cover a retry after an error, a setup finished
 * elsewhere, a start after a sign-up, the café settings, and who gets the offer. Steps must be
 * submitted in order, since each submit draws the next sheet.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import { orderTypeList } from '../../shared/schemas/order-types.ts'
import { exportConfig } from '../../shared/setup/config-export.ts'
import { configPlan } from '../../shared/setup/config-plan.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import type { State } from '../../shared/state/model.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { applyPlan } from '../../shared/testing/plans.ts'
import { command, run } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { hashPin } from '../device/pin-crypto.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { html } from '../ui/html.ts'
import { createOnboarding } from './first-run.ts'
import { needsOnboarding } from './needs-onboarding.ts'

afterEach(() => vi.unstubAllGlobals())

/** The steps over a workspace; `refuses` fails the first command of that type. */
function firstRun(state: State, refuses = '') {
  // Holds the sheet shown last. Each `showModal` replaces both values, so `next` submits the step
  // that is open now.
  const sheet = { body: '', submit: null as SubmitHandler | null }
  const sent: string[] = []
  let refused = refuses
  const client = {
    state,
    envelope: { principal: { kind: 'owner' } },
    async command(type: string, data: PlainObject, more: object) {
      // Throws before the command is recorded or run, so a refused one leaves no trace in `sent`
      // or the state. Clearing `refused` lets the second try pass.
      if (type === refused) {
        refused = ''
        throw new Error('refused')
      }
      sent.push(type)
      // Replaces the state on the same client object, from which the steps read it afresh each
      // time.
      client.state = run(client.state, command(type, data, more))
    },
    showModal(_title: string, body: never, submit: SubmitHandler | null) {
      Object.assign(sheet, { body: html`${body}`.text, submit })
    },
    render() {},
    closeModal() {},
    toast() {},
    uid: () => 'new',
  }
  // The empty page suffices because `next` hands the form to the submit handler. Going back or
  // changing the language would look for the form on the page.
  const steps = createOnboarding(client as unknown as Client, {
    page: {} as Document,
    hashPin,
    chooseDeviceLanguage: async () => {},
  })
  steps.open()
  return { client, sheet, sent, next: async (values = {}) => sheet.submit?.(fakeForm(values)) }
}

const business = { businessName: 'Toko Ombak', profile: 'retail' }
const pins = { pin: '2468', pinConfirm: '2468' }

test('repeating the setup after an error adds nothing twice, and doesn’t restore stock that was sold', async () => {
  const { client, next } = firstRun(createState(), 'settings.update')
  await next(business)
  await next({ staffName: 'Wayan', ...pins })
  // By this refusal the staff member and the samples are stored already, so the next try meets its
  // own earlier rows.
  await expect(next({ sample: true })).rejects.toThrow('refused')
  // Sells one hat between the two tries. The 19 expected below would be back at 20 if the second
  // try imported the stock again.
  const hat = { itemId: 'sample-shop-hat', storeId: 'main', quantity: -1, reason: 'sold' }
  client.state = run(client.state, command('stock.adjust', hat))
  await next({ sample: true })
  const { items, staff, settings, stores } = client.state
  // One staff member remains because the draft keeps its id for the second try. No store name was
  // typed, so the store takes that of the business.
  expect([items.length, staff.length, stores[0]?.name]).toEqual([6, 1, 'Toko Ombak'])
  expect(items.find(({ id }) => id === hat.itemId)?.stockByStore).toEqual({ main: 19 })
  expect(settings).toMatchObject({ businessName: 'Toko Ombak', onboarding: 'done', allowNegativeStock: false })
})

test('setup steps that are still open change nothing if another device finished the setup', async () => {
  const { client, sent, next } = firstRun(createState())
  await next(business)
  // Changes the state directly, as a message from another device would, so this command doesn't
  // count in `sent`.
  client.state = run(client.state, command('settings.update', { businessName: 'Senja', onboarding: 'done' }))
  await next({ staffName: 'Wayan', ...pins })
  await next({ sample: true })
  expect(sent).toEqual([])
})

test('the setup continues with the owner’s name after a sign-up, and saves the PIN last', async () => {
  // The id of the settings command tells `signupProfile` which profile was applied. Together with
  // the business name, it lets the setup start at step 2.
  const signedUp = run(
    createState(),
    upsert('staff', { id: 'ketut', name: 'Ketut', role: 'owner' }),
    command('settings.update', { businessName: 'Senja' }, { id: 'fleet-profile-restaurant-1' }),
  )
  const { client, sheet, sent, next } = firstRun(signedUp)
  expect(sheet.body).toContain('value="Ketut"')
  // Two digits are too few. The error leaves the step as it was, so the next call submits step 2
  // again.
  await expect(next({ staffName: 'Ketut', pin: '12', pinConfirm: '12' })).rejects.toThrow('4 to 8 digits')
  await next({ staffName: 'Ketut', ...pins })
  await next({ sample: false, charges: 'none' })
  // The PIN has to come after the settings, because saving it ends the owner's session.
  expect(sent.slice(-2)).toEqual(['settings.update', 'entity.upsert'])
  // The list has a single entry: the setup updated the owner from the sign-up instead of adding a
  // member.
  expect(client.state.staff).toMatchObject([{ id: 'ketut', role: 'owner', pinHash: expect.stringMatching(/^\w{64}$/) }])
  expect(client.state.settings).toMatchObject({ businessType: 'cafe', plugins: { restaurant: { enabled: true } } })
})

test('the setup of a café turns on its kitchen stations and adds sample items', async () => {
  const { client, next } = firstRun(createState())
  await next({ ...business, profile: 'cafe' })
  await next({ staffName: 'Wayan', ...pins })
  await next({ sample: true, charges: '5' })
  expect(client.state.settings).toMatchObject({ businessType: 'cafe', plugins: { production: { enabled: true } } })
  expect(client.state.items.map(({ id }) => id)).toContain('sample-cafe-espresso')
})

test('importing the settings of a café into a shop also applies its service charge', async () => {
  // Runs a whole setup for a profile, with the same answers otherwise, and returns the final
  // state.
  const settings = async (profile: string) => {
    const { client, next } = firstRun(createState())
    await next({ ...business, profile })
    await next({ staffName: 'Wayan', ...pins })
    await next({ sample: false, charges: '5' })
    return client.state
  }
  const [shop, cafe] = [await settings('retail'), await settings('cafe')]
  const state = applyPlan(shop, configPlan(shop, exportConfig(cafe)).commands)
  // Both setups answered "5", but only a café applies it, so the rate here comes from the import.
  expect(state.stores).toMatchObject([{ serviceChargeRate: 5 }])
  expect(orderTypeList(state)[0]).toMatchObject({ id: 'dine_in', serviceCharge: true })
})

test('the setup is offered only to the owner of a real, empty shop', () => {
  const state = createState()
  // The defaults describe a shop that gets the offer. Each call below changes one thing, so a
  // false result points to that condition.
  const isOffered = (more: Partial<Envelope> = {}, role = 'owner') =>
    needsOnboarding({ demo: false, principal: { kind: 'owner' }, state, ...more } as Envelope, role)
  expect(isOffered()).toBe(true)
  expect(isOffered({ demo: true })).toBe(false)
  expect(isOffered({ principal: { kind: 'device' } })).toBe(false)
  expect(isOffered({}, 'manager')).toBe(false)
  expect(isOffered({ state: run(state, command('settings.update', { onboarding: 'skipped' })) })).toBe(false)
  expect(isOffered({ state: run(state, upsert('items', { id: 'tea', name: 'Tea', price: 1 })) })).toBe(false)
  expect(isOffered({ state: run(state, upsert('staff', { id: 'ana', name: 'Ana', role: 'cashier' })) })).toBe(false)
})
