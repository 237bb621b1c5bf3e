/**
 * What screens ask for and nobody builds yet. A screen then shows no button for it, or leaves the rule to the engine,
 * which refuses with a code. Each row goes when its unit is wired; the file ends empty.
 */

export const LATER = {
  fleet: { latestVersion: null },
}
