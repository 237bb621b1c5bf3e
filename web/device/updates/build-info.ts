/** Written into the client by the build. */
export interface BuildInfo {
  versionCode?: number
  versionName?: string
  /** The source revision. */
  revision?: string
  /** The time of that revision. */
  builtAt?: string
  /** Identifies the native code of the matching Android app. */
  nativeHash?: string
}

declare const BUILD_INFO: BuildInfo | undefined

/** Empty during development. */
export const buildInfo = async (): Promise<BuildInfo> => (typeof BUILD_INFO === 'undefined' ? {} : BUILD_INFO)
