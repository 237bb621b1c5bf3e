/*
 * Opens entity forms on hand-made clients to check who is offered the delete button, and that a
 * save leaves out fields nobody touched. Both tests replace showModal, which hands them the
 * rendered body and, in the second, the submit function as well.
 */
import { expect, test, vi } from 'vitest'
import type { Customer } from '../../shared/schemas/people.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { formWith } from '../ui/fake-page.ts'
import type { Content } from '../ui/html.ts'
import { createEntityForms } from './entity-forms.ts'
import { createPeopleForms } from './people-forms.ts'
import { createStoreForm } from './store-form.ts'

test('the form of a customer offers to delete them only to roles that may', () => {
  const state = shop({ customers: [{ id: 'sari', name: 'Sari' } as Customer] })
  const offersDelete = (role: string): boolean => {
    let body = ''
    const client = {
      state,
      roleId: () => role,
      uid: () => 'new',
      showModal(_title: string, content: unknown) {
        // As text, the body can be searched for the action of the delete button without building a
        // page.
        body = String(content)
      },
    }
    const forms = { customers: () => ({ label: 'Customer', plural: 'Customers', fields: [] }) }
    createEntityForms(client as unknown as Client, forms).editEntity('customers', 'sari')
    return body.includes('delete-entity')
  }
  expect(['owner', 'manager', 'cashier', 'waiter'].map(offersDelete)).toEqual([true, true, false, false])
})

test.each([
  ['stores', 'main', 'noSaleReasonRequired'],
  ['staff', 'ana', 'storeIds'],
])(
  'saving a row of %s (%s) sends no %s that nobody touched, so that a colleague’s stays',
  async (entity, id, untouched) => {
    const { stores } = shop()
    const state = shop({ stores: [...stores, { id: 'beach', name: 'Beach' }] })
    const command = vi.fn()
    let saved: unknown
    const showModal = (_title: string, body: Content, submit: SubmitHandler) => {
      const form = formWith(body)
      form.querySelector('[name="name"]')?.setAttribute('value', 'New name')
      // Submits at once, while editEntity is still running. As editEntity returns nothing, the
      // promise is kept here so that the test can wait for the save.
      saved = submit(form)
    }
    const client = { state, command, showModal, money: String, roleId: () => 'owner', uid: () => 'new' }
    const forms = { stores: createStoreForm(client).stores, ...createPeopleForms(client, { accessRows: () => [] }) }
    createEntityForms({ ...client, closeModal() {}, render() {}, toast() {} } as unknown as Client, forms).editEntity(
      entity,
      id,
    )
    await saved
    // Takes the data of the first command. If none was sent, this is undefined and the next check
    // fails, so a save that does nothing can't pass.
    const [, sent] = command.mock.calls[0] ?? []
    expect(sent).toMatchObject({ id, name: 'New name' })
    expect(sent).not.toHaveProperty(untouched)
  },
)
