import { expect, test } from 'vitest'
import { upsert } from '../../shared/testing/entities.ts'
import { run, shop } from '../../shared/testing/shop.ts'
import { createSimpleForms } from './simple-forms.ts'

test('adding the first restaurant tax applies it to all items only after a confirmation', async () => {
  const state = run(shop(), upsert('taxes', { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' }))
  const sent: unknown[] = []
  let add = async (): Promise<unknown> => undefined
  const forms = createSimpleForms({
    state,
    command: async (type: string, { rows }: { rows: unknown[] }) => sent.push([type, rows.length]),
    showModal: (_title: string, _body: unknown, submit: typeof add) => {
      add = submit
    },
    closeModal: () => undefined,
    render: () => undefined,
    toast: () => undefined,
  } as never)
  forms.taxes().onAdded?.('pb1')
  expect(sent).toEqual([])
  await add()
  expect(sent).toEqual([['entity.import', 2]])
})
