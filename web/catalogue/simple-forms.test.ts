/*
 * Checks two habits of the tax form: a first tax reaches the items only once the question is
 * confirmed, and the tick for included prices survives a change of type.
 */
import { expect, test } from 'vitest'
import { upsert } from '../../shared/testing/entities.ts'
import { run, shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createSimpleForms } from './simple-forms.ts'

test('adding the first restaurant tax applies it to all items only after a confirmation', async () => {
  const state = run(shop(), upsert('taxes', { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' }))
  const sent: unknown[] = []
  // Stands for the confirm button: `showModal` stores the submit function here instead of running
  // it.
  let add = async (): Promise<unknown> => undefined
  const forms = createSimpleForms({
    state,
    // Records only the command and its number of rows.
    command: async (type: string, { rows }: { rows: unknown[] }) => sent.push([type, rows.length]),
    showModal: (_title: string, _body: unknown, submit: typeof add) => {
      add = submit
    },
    closeModal: () => undefined,
    render: () => undefined,
    toast: () => undefined,
  } as never)
  forms.taxes().onAdded?.('pb1')
  // The question is open, but nothing may be sent yet.
  expect(sent).toEqual([])
  await add()
  expect(sent).toEqual([['entity.import', 2]])
})

test('a tax stays included in prices if its type is changed to PB1 and back', () => {
  const form = html`<form><input type="checkbox" name="included" checked><select name="kind"><option>standard<option>pb1</select></form>`
  const page = pageWith(form)
  const included = page.querySelector('[name="included"]') as HTMLInputElement
  const kind = page.querySelector('[name="kind"]') as HTMLInputElement
  const [listener] = createSimpleForms({ state: shop() } as never).taxes().change ?? []
  // Sets the type, runs the listener as the form would, and returns the state of the box.
  const isIncludedAs = (value: string) => {
    kind.value = value
    listener?.run(kind, {} as Event)
    return included.checked
  }
  expect(['pb1', 'standard'].map(isIncludedAs)).toEqual([false, true])
  // Ticked while the type was wrong.
  included.checked = false
  // The box is unticked at this point, so no earlier tick is remembered. The one set next has to
  // survive by itself.
  isIncludedAs('pb1')
  included.checked = true
  expect(isIncludedAs('standard')).toBe(true)
})
