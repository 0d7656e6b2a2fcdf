/** A kind of place that a workspace can publish to. */
export interface PublishDestinationPlatform {
  /**
   * An account whose platform is not in the table shows its raw key here.
   */
  label: string
  /**
   * Name of a Material Design icon, with its mdi- prefix.
   */
  icon: string
  color: string
  /**
   * In the table the two blogs are also the entries without oauth, but the fields are separate:
   * the fallback for an unlisted platform is social and has no oauth either.
   */
  kind: 'social' | 'blog'
  /** Accounts are connected on the platform's own page. */
  oauth: boolean
  /** What the platform takes. */
  hint: string
  /** Names what tells the account apart. */
  idLabel: string
  /**
   * What the platform calls its secret, which differs between entries: a "Page token" for
   * Facebook, an "API key" for the blog with an interface.
   */
  credentialLabel: string
  /**
   * Empty for an unlisted platform, so whoever shows it must cope with an empty text.
   */
  credentialHint: string
  /**
   * Only Instagram, TikTok and X have one; for the others it is undefined.
   */
  oauthNote?: string
}

/**
 * The keys must match the platform keys of accounts exactly, since destinationPlatform looks them
 * up as they are. A misspelt key raises no type error, because the record accepts any string; the
 * account would merely get the neutral fallback. PRIVACY_OPTIONS repeats the keys "youtube" and
 * "tiktok", so renaming one of them here means renaming it there as well.
 */
export const PUBLISH_DESTINATIONS: Readonly<Record<string, PublishDestinationPlatform>> = {
  facebook: {
    label: 'Facebook',
    icon: 'mdi-facebook',
    color: '#1877F2',
    kind: 'social',
    oauth: true,
    hint: 'Videos on a page that you manage.',
    idLabel: 'Page ID',
    credentialLabel: 'Page token',
    credentialHint: 'A token that may post to the page.',
  },
  instagram: {
    label: 'Instagram',
    icon: 'mdi-instagram',
    color: '#E4405F',
    kind: 'social',
    oauth: true,
    hint: 'Reels on a business or creator account.',
    idLabel: 'Account ID',
    credentialLabel: 'Access token',
    credentialHint: 'A token that may publish for the account.',
    oauthNote: 'The account must be linked to a Facebook page.',
  },
  tiktok: {
    label: 'TikTok',
    icon: 'mdi-music-note',
    color: '#010101',
    kind: 'social',
    oauth: true,
    hint: 'Short videos on your account.',
    idLabel: 'Account ID',
    credentialLabel: 'Access token',
    credentialHint: 'A token that may upload videos.',
    oauthNote: 'Covers are always frames of the video.',
  },
  linkedin: {
    label: 'LinkedIn',
    icon: 'mdi-linkedin',
    color: '#0A66C2',
    kind: 'social',
    oauth: true,
    hint: 'Videos on a profile or a company page.',
    idLabel: 'Author ID',
    credentialLabel: 'Access token',
    credentialHint: 'A token that may share for the author.',
  },
  x: {
    label: 'X',
    icon: 'mdi-alpha-x',
    color: '#111111',
    kind: 'social',
    oauth: true,
    hint: 'Posts with a short video.',
    idLabel: 'User ID',
    credentialLabel: 'Access token',
    credentialHint: 'A token that may post and upload media.',
    oauthNote: 'How long a video may be depends on the account.',
  },
  youtube: {
    label: 'YouTube',
    icon: 'mdi-youtube',
    color: '#FF0000',
    kind: 'social',
    oauth: true,
    hint: 'Videos and Shorts on your channel.',
    idLabel: 'Channel ID',
    credentialLabel: 'Access token',
    credentialHint: 'A token that may upload to the channel.',
  },
  custom_blog: {
    label: 'Blog (API)',
    icon: 'mdi-post-outline',
    color: '#6C5CE7',
    kind: 'blog',
    oauth: false,
    hint: 'Articles on a blog with an interface of its own.',
    idLabel: 'Address',
    credentialLabel: 'API key',
    credentialHint: 'A key that may create articles.',
  },
  github_blog: {
    label: 'Git blog',
    icon: 'mdi-github',
    color: '#24292F',
    kind: 'blog',
    oauth: false,
    hint: 'Articles as files of a repository.',
    idLabel: 'Repository',
    credentialLabel: 'Token',
    credentialHint: 'A token that may write to the repository.',
  },
}

/** The platform of an account; one that is not in the table goes by its own key. */
export function destinationPlatform(key: string): PublishDestinationPlatform {
  // The key comes from outside the table, so only own entries count: "constructor" or "toString"
  // would otherwise return something inherited from Object.prototype instead of a platform. The
  // second condition narrows the type for the return.
  if (Object.hasOwn(PUBLISH_DESTINATIONS, key) && PUBLISH_DESTINATIONS[key]) return PUBLISH_DESTINATIONS[key]
  // A complete entry, so callers need no check for null. A key such as "mastodon" gives that very
  // word as label, with a web icon, grey, and general words for the account's id and token.
  return {
    label: key,
    icon: 'mdi-web',
    color: '#888888',
    kind: 'social',
    oauth: false,
    hint: '',
    idLabel: 'ID',
    credentialLabel: 'Token',
    credentialHint: '',
  }
}

/** Who may see a post, where a platform asks. */
export const PRIVACY_OPTIONS: Readonly<Record<string, readonly { value: string; label: string }[]>> = {
  youtube: [
    { value: 'public', label: 'Public' },
    { value: 'unlisted', label: 'Unlisted' },
    { value: 'private', label: 'Private' },
  ],
  tiktok: [
    { value: 'public', label: 'Public' },
    { value: 'friends', label: 'Friends' },
    { value: 'private', label: 'Only me' },
  ],
}
