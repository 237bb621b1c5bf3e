/*
 * Tests the tasks page with small fake clients that have just the members each case needs. The
 * cases cover what saving a task sends, which buttons a manager sees, and which members can be
 * chosen.
 */
import { expect, test } from 'vitest'
import type { Staff } from '../../shared/schemas/people.ts'
import type { Task } from '../../shared/staff/rows.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { formWith } from '../ui/fake-page.ts'
import type { Content, Markup } from '../ui/html.ts'
import { createTasksPage } from './tasks-page.ts'

test('saving a task keeps its store, the day of its delivery, and a member who works elsewhere now', async () => {
  // Ana works in `main`, while the task belongs to `ubud` and the active store is `main`. Neither
  // difference may end up in the saved data.
  const delivery = { title: 'Ice', dueAt: '2026-03-05T04:00:00.000Z', assigneeId: 'ana', assignedTo: 'ana' }
  const task = { id: 't', storeId: 'ubud', status: 'pending', ...delivery } as Task
  const sent: object[] = []
  let saved: unknown
  const client = {
    state: shop({ tasks: [task], staff: [{ id: 'ana', name: 'Ana', role: 'cashier', storeIds: ['main'] } as Staff] }),
    page: { activeStore: 'main' },
    now: () => NOON,
    // Records only the data of a command. `void` drops the number that push returns.
    command: async (_type: string, data: object) => void sent.push(data),
    showModal(_title: string, body: Content, save: SubmitHandler) {
      // Submits the form at once, as it was drawn. The promise is kept, so that the test can wait
      // for the save before it checks.
      saved = save(formWith(body))
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  const { actions } = createTasksPage(client as unknown as Client, deps)
  actions['edit-task']({ dataset: { id: 't' } } as unknown as HTMLElement)
  await saved
  // What isn't sent stays, also if a colleague has changed it meanwhile. The server refuses the store of another manager.
  expect(sent).toEqual([{ id: 't', dueDate: '2026-03-05' }])
})

test('managers without the right to manage tasks aren’t offered to write one', () => {
  const task = { id: 't', title: 'Order ice', status: 'pending' } as Task
  // The role alone would suggest the right, but `can` denies everything, so the test shows that
  // the right decides.
  const client = { state: shop({ tasks: [task] }), page: {}, role: () => 'manager', can: () => false }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  const { text } = createTasksPage(client as unknown as Client, deps).pages.tasks()
  // Proves that the task was drawn, so the missing buttons below can't be due to an empty page.
  expect(text).toContain('complete-task')
  expect(text).not.toMatch(/new-task|edit-task/)
})

test('a new task can be given only to members who work in the active store', () => {
  // Each member works in one store, and only that store differs between the two.
  const member = (id: string, storeId: string) => ({ id, name: id, role: 'cashier', storeIds: [storeId] })
  let content = ''
  const client = {
    state: shop({ staff: [member('ana', 'main'), member('budi', 'ubud')] }),
    page: { activeStore: 'main' },
    actor: () => 'owner',
    now: () => NOON,
    showModal(_title: string, body: Markup) {
      // Only captures the drawn form, and nothing is submitted.
      content = body.text
    },
  }
  const deps = { pickPhoto: async () => undefined, team: { body: () => null } }
  createTasksPage(client as unknown as Client, deps).actions['new-task']()
  // The angle brackets match a name shown as text between tags, not an id inside an attribute.
  expect(content).toContain('>ana<')
  expect(content).not.toContain('>budi<')
})
