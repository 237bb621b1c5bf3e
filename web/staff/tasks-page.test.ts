import { expect, test } from 'vitest'
import type { Task } from '../../shared/staff/rows.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import type { Markup } from '../ui/html.ts'
import { createTasksPage } from './tasks-page.ts'

test('editing a task of another store doesn’t send the store, which the server would refuse', async () => {
  const sent: object[] = []
  let submit: SubmitHandler | null = null
  const client = {
    state: shop({ tasks: [{ id: 't', title: 'Order ice', storeId: 'ubud', status: 'pending' } as Task] }),
    page: { activeStore: 'main' },
    now: () => NOON,
    command: async (_type: string, data: object) => void sent.push(data),
    showModal(_title: string, _body: unknown, save: SubmitHandler) {
      submit = save
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  const { actions } = createTasksPage(client as unknown as Client, deps)
  actions['edit-task']({ dataset: { id: 't' } } as unknown as HTMLElement)
  await (submit as SubmitHandler | null)?.(fakeForm({ title: 'Order more ice' }))
  expect(sent).toMatchObject([{ id: 't', title: 'Order more ice' }])
  expect(sent[0]).not.toHaveProperty('storeId')
})

test('managers without the right to manage tasks aren’t offered to write one', () => {
  const task = { id: 't', title: 'Order ice', status: 'pending' } as Task
  const client = { state: shop({ tasks: [task] }), page: {}, role: () => 'manager', can: () => false }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  const { text } = createTasksPage(client as unknown as Client, deps).pages.tasks()
  expect(text).toContain('complete-task')
  expect(text).not.toMatch(/new-task|edit-task/)
})

test('a new task can be given only to members who work in the active store', () => {
  const member = (id: string, storeId: string) => ({ id, name: id, role: 'cashier', storeIds: [storeId] })
  let content = ''
  const client = {
    state: shop({ staff: [member('ana', 'main'), member('budi', 'ubud')] }),
    page: { activeStore: 'main' },
    actor: () => 'owner',
    now: () => NOON,
    showModal(_title: string, body: Markup) {
      content = body.text
    },
  }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  createTasksPage(client as unknown as Client, deps).actions['new-task']()
  expect(content).toContain('>ana<')
  expect(content).not.toContain('>budi<')
})
