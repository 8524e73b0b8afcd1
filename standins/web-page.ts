/**
 * Builds small HTML pages that need no other files. Title and body go in as they are, so plain
 * text has to pass through escaped first, which turns an ampersand into &#38;.
 */
export const escaped = (text: string) =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** A page of one of the services outside the application. */
export const webPage = (title: string, body: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<title>${title}</title>
<style>
  body { font: 15px/1.5 system-ui; max-width: 20rem; margin: 4rem auto; padding: 0 1rem }
  form { display: grid; gap: .75rem }
  input, button { font: inherit; padding: .5rem; width: 100%; box-sizing: border-box }
  input[hidden] { display: none }
</style>
${body}
`;
