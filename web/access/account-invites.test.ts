/*
 * Opens the invitation sheet on a fake client, keeps the submit handler that it passes to
 * `showModal`, and calls that handler with filled-in forms as if the owner had sent them.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createAccountInvites } from './account-invites.ts'

test('somebody who works here is not invited as a second member, but a former one may be', async () => {
  let submit: SubmitHandler | null = null
  const sent: unknown[] = []
  const client = {
    state: shop({
      staff: [
        { id: 'mia', name: 'Mia', role: 'manager' },
        { id: 'ana', name: 'Ana', role: 'manager', active: false },
      ],
    }),
    envelope: { demo: false },
    page: {},
    role: () => 'owner',
    request: async (method: string, _path: string, body: unknown) => {
      // Opening the sheet loads the list with a GET, so only POST bodies count as sent
      // invitations.
      if (method === 'POST') sent.push(body)
      return { invites: [] }
    },
    showModal: (_title: string, _body: unknown, handler: SubmitHandler) => {
      submit = handler
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  await createAccountInvites(client as unknown as Client).inviteSheet()
  const invite = async (inviteName: string) =>
    submit?.(fakeForm({ inviteName, inviteEmail: 'new@shop.example', inviteRole: 'manager', inviteLanguage: 'id' }))
  // The space and the small letter don't matter: `mia ` still matches the active Mia, and nothing
  // is posted.
  await expect(invite('mia ')).rejects.toThrow('already in the team')
  await invite('Ana')
  // Ana is inactive, so her name is free, and hers is the only request.
  expect(sent).toMatchObject([{ name: 'Ana' }])
})
