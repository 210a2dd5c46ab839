import type { AnchorHTMLAttributes, ButtonHTMLAttributes } from 'preact';

/** Does something by itself, where a plain button would send the form around it. */
export const Button = (props: ButtonHTMLAttributes) => <button type="button" {...props} />;

/** Leads somewhere, and looks like a button. */
export const ButtonLink = (props: AnchorHTMLAttributes) => <a class="button" {...props} />;
