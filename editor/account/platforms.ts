/**
 * Gives social platforms their label, icon and colour: a fixed list for those offered for
 * connecting, and a lookup by key that also covers others.
 */
export interface Platform {
  label: string
  icon: string
  colour: string
}

/** Where accounts can be connected with one click, in the order offered. */
export const CONNECTABLE_PLATFORMS: readonly (Platform & { key: string })[] = [
  { key: 'youtube', label: 'YouTube', icon: 'mdi-youtube', colour: '#FF0033' },
  { key: 'facebook', label: 'Facebook', icon: 'mdi-facebook', colour: '#1877F2' },
  { key: 'instagram', label: 'Instagram', icon: 'mdi-instagram', colour: '#E1306C' },
  { key: 'tiktok', label: 'TikTok', icon: 'mdi-music-note', colour: '#111827' },
  { key: 'linkedin', label: 'LinkedIn', icon: 'mdi-linkedin', colour: '#0A66C2' },
]

/**
 * Always returns something to show: "mastodon" is not listed, so it gets its key as label and a
 * neutral icon.
 */
export const platformOf = (key: string): Platform =>
  CONNECTABLE_PLATFORMS.find(platform => platform.key === key) ?? {
    label: key,
    icon: 'mdi-share-variant-outline',
    colour: '#64748B',
  }
