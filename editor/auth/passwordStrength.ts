/**
 * Rates a new password by how many of the requirements it meets. That count picks both label and
 * tone, while isEnough takes all of them. labels is indexed by the count, so adding a requirement
 * means extending labels too.
 */
const requirements = [
  { key: 'length', label: '8–32 characters', isMet: (text: string) => text.length >= 8 && text.length <= 32 },
  { key: 'upper', label: 'One uppercase letter', isMet: (text: string) => /[A-Z]/.test(text) },
  { key: 'lower', label: 'One lowercase letter', isMet: (text: string) => /[a-z]/.test(text) },
  { key: 'number', label: 'One number', isMet: (text: string) => /[0-9]/.test(text) },
  { key: 'symbol', label: 'One symbol', isMet: (text: string) => /[^A-Za-z0-9]/.test(text) },
]

const labels = ['', 'Weak', 'Fair', 'Good', 'Strong', 'Strong']

/** What a new password still lacks, and how strong it is by the number of requirements that it meets. */
export function passwordStrength(password: string) {
  // 'Abcdefg1' lacks a symbol: score 4, 'Strong' and 'success', yet isEnough is false.
  const checked = requirements.map(({ key, label, isMet }) => ({ key, label, met: isMet(password) }))
  const score = checked.filter(({ met }) => met).length
  const tone = score <= 1 ? 'danger' : score <= 3 ? 'warning' : 'success'
  return {
    requirements: checked,
    score,
    label: labels[score] ?? '',
    tone,
    isEnough: score === checked.length,
  }
}
