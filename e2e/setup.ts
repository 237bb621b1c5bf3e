import type { TestProject } from 'vitest/node'
import { serveClient } from '../dev/served-client.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** Address of the client with a shop server of its own. */
    client: string
    ownerKey: string
    mails: string
  }
}

/** One build and one shop for all stories. */
export default async function setup(project: TestProject) {
  const { url, ownerKey, mails, close } = await serveClient()
  project.provide('client', url)
  project.provide('ownerKey', ownerKey)
  project.provide('mails', mails)
  return close
}
