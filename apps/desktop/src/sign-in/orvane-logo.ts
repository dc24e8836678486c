/** The product's word-mark for light backgrounds, in the current text colour. */
export const ORVANE_LOGO_LIGHT_BG_SVG = drawLogo("logo-light-bg");
/** The word-mark for dark backgrounds. A page shows the one that fits its colour scheme. */
export const ORVANE_LOGO_DARK_BG_SVG = drawLogo("logo-dark-bg");

function drawLogo(className: string): string {
  const letters = [
    "M23.5 6a17.5 17.5 0 1 1 0 35a17.5 17.5 0 1 1 0-35z",
    "M55 41V6h13a10 10 0 0 1 0 20H55m14 0l12 15",
    "M90 6l14 35l14-35",
    "M124 41l14-35l14 35m-23.5-11h19",
    "M163 41V6l26 35V6",
    "M227 6h-25v35h25m-25-18h21",
  ];
  return [
    `<svg class="${className}" viewBox="0 0 256 47" role="img" aria-label="Orvane" xmlns="http://www.w3.org/2000/svg">`,
    `<path transform="translate(11.5)" d="${letters.join("")}" fill="none" stroke="currentColor" stroke-width="6" stroke-linejoin="round"/></svg>`,
  ].join("");
}
