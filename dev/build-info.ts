import { execFileSync } from 'node:child_process'
import { RELEASE } from '../shared/wire/release.ts'
import type { BuildInfo } from '../web/device/updates/build-info.ts'

/** Stands for the operations that the client needs of the Android app. An app with another hash has others. */
const NATIVE_HASH = '5f0a1c3be8d24796'

function git(...args: string[]): string {
  try {
    return execFileSync('git', args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()
  } catch {
    return ''
  }
}

/** Depends on the source alone: a release that changes nothing isn't downloaded again. */
export function createBuildInfo(): BuildInfo {
  const [revision = '', seconds = ''] = git('log', '-1', '--format=%H %ct').split(' ')
  const { CLIENT_RELEASE } = process.env
  const release = CLIENT_RELEASE ? { versionCode: Number(CLIENT_RELEASE), versionName: `1.${CLIENT_RELEASE}` } : RELEASE
  return {
    ...release,
    ...(revision && { revision, builtAt: new Date(Number(seconds) * 1_000).toISOString().replace('.000', '') }),
    nativeHash: NATIVE_HASH,
  }
}
