/*
 * Builds the login and lock screens around one enrolment, so both follow links and codes through
 * the same instance that the caller gets back.
 */
import type { Client } from '../client/client.ts'
import { createEnrolment, type EnrolmentDeps } from './enrolment.ts'
import { createLaunch, type LaunchDeps, languagePicker } from './launch.ts'
import { createDeviceLock, type LockDeps } from './lock.ts'

/** Pages that a device shows before anybody works on it. */

type LoginClient = Parameters<typeof createEnrolment>[0] & Pick<Client, 'page' | 'networkDown' | 'isServerOnline'>

type LoginDeps = EnrolmentDeps & Omit<LaunchDeps, 'enrolment' | 'notKept'> & Omit<LockDeps, 'enrolment'>

export function createLoginUI(client: LoginClient, deps: LoginDeps) {
  const enrolment = createEnrolment(client, deps)
  // notKept is passed as a function so that each call reads the current value on client.page, not
  // the one at creation.
  const renderLogin = createLaunch({ ...deps, enrolment, notKept: () => client.page.notKept })
  return {
    ...enrolment,
    renderLogin,
    renderDeviceLock: createDeviceLock(client, { ...deps, enrolment }),
    languagePicker,
  }
}
