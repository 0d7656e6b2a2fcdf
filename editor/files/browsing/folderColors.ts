interface FolderColor {
  name: string
  value: string
}

export const DEFAULT_FOLDER_COLOR = '#4DA6FF'

/** The colours that a person can give to a folder; the first is every folder's own. */
export const FOLDER_COLORS: readonly FolderColor[] = [
  { name: 'Blue', value: DEFAULT_FOLDER_COLOR },
  { name: 'Green', value: '#4CAF50' },
  { name: 'Purple', value: '#9C27B0' },
  { name: 'Orange', value: '#FF9800' },
  { name: 'Red', value: '#EF5350' },
]
