/** Whether a new password is long enough and typed twice alike. */
export const isNewPassword = (password: string, confirmation: string): boolean =>
  password.length >= 8 && password === confirmation
