/** Shown where the host names no pages of its own. */
export const legalPages = {
  terms: 'https://portal.tovu.example/terms',
  privacy: 'https://portal.tovu.example/privacy',
  captchaPrivacy: 'https://policies.google.com/privacy',
  captchaTerms: 'https://policies.google.com/terms',
}
