/** True, or why the text is not acceptable. */
export type Rule = (text: string) => true | string

/** The message of the first rule that is not met; empty when all are. */
export function firstError(rules: Rule[], text: string): string {
  for (const rule of rules) {
    const verdict = rule(text)
    if (verdict !== true) return verdict
  }
  return ''
}

export const emailRules: Rule[] = [
  text => text.trim() !== '' || 'Enter your email',
  text => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim()) || 'That doesn’t look like an email address',
]
export const signInPasswordRules: Rule[] = [text => text !== '' || 'Enter your password']
export const nameRules: Rule[] = [text => text.trim() !== '' || 'Required']

export const exampleEmail = 'you@example.com'
