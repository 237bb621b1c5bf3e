/** The client's release. The number grows with each release. */
export const RELEASE = { versionCode: 1440, versionName: '1.1440' } as const
