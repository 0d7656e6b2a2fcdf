import DOMPurify from 'dompurify'

/** Foreign markup without anything that acts, asks for input or dresses itself up as the application. */
export const safeHtml = (html: string): string =>
  DOMPurify.sanitize(html, {
    FORBID_TAGS: ['form', 'input', 'button', 'select', 'textarea', 'style'],
    FORBID_ATTR: ['style'],
  })
