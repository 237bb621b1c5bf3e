/*
 * Tests renaming, duplicates, empty names and the limit of payment tags through the real dialog
 * handler. The stub client keeps the submit handler given to `showModal` and applies the commands
 * to its state.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { setLanguage } from '../i18n.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createProofSettings } from './proof-settings.ts'

// The assertions below compare English messages, so the language has to be set first.
setLanguage('en')

test('a payment tag can be renamed in its place but not repeated, and a store has 30 at most', async () => {
  let submit: SubmitHandler | null = null
  const client = {
    state: shop({ stores: [{ id: 'main', name: 'Main', proofTags: ['BCA', 'BRI'] }] }),
    page: { activeStore: 'main' },
    async command(type: string, data: PlainObject, more: object) {
      client.state = run(client.state, command(type, data, more))
    },
    showModal(_title: string, _body: unknown, save: SubmitHandler) {
      submit = save
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  const { actions } = createProofSettings(client as unknown as Client)
  const tags = () => client.state.stores[0]?.proofTags
  // With an id the dialog edits that tag; without one it adds a new one.
  const open = (id?: string) => actions['proof-tag']({ dataset: { id } } as unknown as HTMLElement)
  const save = async (tag: string) => submit?.(fakeForm({ tag }))

  open('BCA')
  await save(' BCA Ayu ')
  expect(tags()).toEqual(['BCA Ayu', 'BRI'])
  await expect(save('BRI')).rejects.toThrow('This tag already exists.')
  open()
  await expect(save(' ')).rejects.toThrow('Enter a name.')
  // Two tags exist already, so counting from 3 to 30 adds 28 and reaches exactly 30. The next save
  // must then be refused and leave the list at 30.
  for (let more = 3; more <= 30; more++) await save(`Tag ${more}`)
  await expect(save('One too many')).rejects.toThrow('At most 30 tags.')
  expect(tags()).toHaveLength(30)
})
