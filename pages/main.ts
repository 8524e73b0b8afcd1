document.body.textContent = "quarn";
