import type { TestProject } from 'vitest/node'
import { serveClient } from '../dev/served-client.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** Address of the client with a shop server of its own. */
    client: string
    ownerKey: string
    mails: string
    /** The built client, for stories that need a shop of their own. */
    build: string
  }
}

/** Its owner has taken the first steps already: they would stand in the way of every other story. */
async function settle(url: string, ownerKey: string): Promise<void> {
  const at = new Date().toISOString()
  const data = { onboarding: 'skipped' }
  const command = { id: crypto.randomUUID(), type: 'settings.update', data, actor: 'owner', deviceId: 'office', at }
  const answer = await fetch(new URL('api/commands', url), {
    method: 'POST',
    headers: { authorization: `Bearer ${ownerKey}` },
    body: JSON.stringify({ commands: [command], deviceId: 'office' }),
  })
  if (!answer.ok) throw new Error(await answer.text())
}

/** One build and one shop for all stories. */
export default async function setup(project: TestProject) {
  const { url, ownerKey, mails, build, close } = await serveClient()
  await settle(url, ownerKey)
  project.provide('client', url)
  project.provide('ownerKey', ownerKey)
  project.provide('mails', mails)
  project.provide('build', build)
  return close
}
