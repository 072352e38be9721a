/** The document has only the sign-in screen, so that it is painted at once. All other markup comes with the script. */
import views from './views.html';

document.body.insertAdjacentHTML('beforeend', views);
